// npm test: sets up what is missing, then types, lint, unused code, build and all tests. Every step runs, so that
// one run shows all that is wrong.
import { setUp, TEST_PROGRAMS } from './set-up.mjs'

await setUp(TEST_PROGRAMS)
const { check, TYPES_AND_LINT, UNUSED_CODE } = await import('./check.mjs')
const { build } = await import('./build.mjs')
const { startVitest } = await import('vitest/node')

const checked = await check([...TYPES_AND_LINT, ...UNUSED_CODE])
const built = await build().then(
  () => true,
  error => console.error(error.message),
)
// Without a build only the tests beside the code can run.
const vitest = await startVitest('test', [], { run: true, project: built ? [] : ['unit'] })

const modules = vitest.state.getTestModules()
const states = modules.flatMap(module => {
  const tests = [...module.children.allTests()].map(test => test.result().state)
  // A file that could not be loaded has no tests to count, yet it failed.
  return module.state() === 'failed' && !tests.includes('failed') ? [...tests, 'failed'] : tests
})
const count = state => states.filter(found => found === state).length

if (!checked) console.log('Types, lint or the search for unused code failed: see above.')
if (!built) console.log('The build failed: see above. Tests of the whole application did not run.')
// CI reads this line.
console.log(`${count('passed')} passed, ${count('failed')} failed, ${count('skipped')} skipped`)
process.exit(checked && built && !process.exitCode ? 0 : 1)
