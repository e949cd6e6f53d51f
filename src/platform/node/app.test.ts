/*
 * Tests `AppLife` in real child processes, because signals, exit codes and locks between processes
 * cannot be had inside the test runner. One bundled program serves all tests; `run` hands it the
 * code of the entry through the environment. What it says is appended to a file, which outlives
 * the process and can still be written while it exits, and the tests poll that file.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { programs } from './program.fixture.ts'

const { folder, write, remove } = programs()
const started: ChildProcess[] = []
afterAll(() => {
  // SIGTERM would only ask them to quit, which an entry may refuse.
  for (const process of started) process.kill('SIGKILL')
  remove()
})

/** Runs an entry whose `app` has one stand-in window and engine; the lines that it says are collected. */
const program = await write(
  'entry',
  `import { appendFileSync } from 'node:fs'
   import { AppLife } from './node/app.ts'
   import { systemPaths } from './node/system-paths.ts'
   const say = line => appendFileSync(process.env.LINES, line + '\\n')
   const app = new AppLife({
     build: { packaged: true, version: '1.2.3', folder: '/app' },
     paths: systemPaths(process.env),
     engineVersion: () => '',
     windowsMayClose: () => { say('closing'); return !globalThis.held },
     endEngines: async () => { say('engines end'); await new Promise(done => setTimeout(done, 50)); say('engines ended') },
     killUtilities: () => say('utilities killed'),
   })
   process.on('exit', code => say('exit ' + code))
   const alive = setInterval(() => {}, 1000)
   await new Function('app', 'say', 'return (async () => {' + process.env.ENTRY + '})()')(app, say)
   say('entry done')`,
)

let runs = 0

function run(entry: string, args: string[] = [], more: NodeJS.ProcessEnv = {}) {
  const lines = join(folder, `lines-${runs++}`)
  // Shared by all runs, so that two with the same root meet at one lock. Tests that claim it use
  // different roots to stay apart.
  const places = { HOME: folder, XDG_CACHE_HOME: join(folder, 'cache') }
  const env = { ...process.env, ...places, LINES: lines, ENTRY: entry, ...more }
  const child = spawn(process.execPath, [program, ...args], { env, stdio: ['ignore', 'pipe', 'inherit'] })
  started.push(child)
  // The file does not exist before the first line is said.
  const said = () => (existsSync(lines) ? readFileSync(lines, 'utf8').trim().split('\n') : [])
  return { child, said, says: () => expect.poll(said) }
}

const leaving = ['engines end', 'engines ended', 'utilities killed']

test.each(['SIGTERM', 'SIGINT', 'SIGHUP'] as const)(
  '%s asks, then asks the windows, then ends all',
  async signal => {
    // The first signal is prevented, so the windows are not asked. The second gets as far as the
    // windows, which are held. At the third, `asked` is 3, the second listener lets go of them,
    // and the process ends.
    const { child, says } = run(`
    let asked = 0
    app.on('quit-asked', event => { say('asked'); if (++asked === 1) event.prevent() })
    globalThis.held = true
    app.on('quit-asked', () => { if (asked === 3) globalThis.held = false })`)
    await says().toEqual(['entry done'])
    const seen = ['entry done']
    for (const more of [['asked'], ['asked', 'closing'], ['asked', 'closing', ...leaving, 'exit 0']]) {
      child.kill(signal)
      seen.push(...more)
      await says().toEqual(seen)
    }
  },
)

test('a closed terminal ends it as any other request to quit does', async () => {
  // If a failed write were not caught, its message would turn up among the lines and break the
  // comparison below.
  const { child, says } = run(`
    process.on('uncaughtException', error => { say(error.message); console.log(error) })
    setInterval(() => console.log('a line'), 1)`)
  await says().toEqual(['entry done'])
  child.stdout?.destroy()
  child.kill('SIGHUP')
  await says().toEqual(['entry done', 'closing', ...leaving, 'exit 0'])
})

test('an exit asks nobody, and later ones join it', async () => {
  const { says } = run(`
    app.on('quit-asked', () => say('asked'))
    void app.exit(3)
    void app.exit(4)
    app.quit()`)
  // `exit` asks the engines to end before it returns, hence their line ahead of 'entry done'. The
  // code stays 3, as the first call set it.
  await says().toEqual(['engines end', 'entry done', 'engines ended', 'utilities killed', 'exit 3'])
})

test('the app is ready after its entry, and then tells the links it was started with', async () => {
  const entry = `
    app.setRoot('/nowhere/here')
    void app.whenReady().then(() => say('ready'))
    if (!(await app.claimSingle())) await app.exit(0)
    say('holds')
    app.on('link', ({ url }) => say(url))
    app.on('second-start', ({ argv, cwd }) => say('second ' + argv.slice(2) + ' ' + (cwd === process.cwd())))`
  const first = run(entry, ['orvo://settings/models', '--flag'])
  await first.says().toEqual(['holds', 'entry done', 'orvo://settings/models', 'ready'])

  const second = run(entry, ['orvo://tasks'])
  // The second process lacks 'holds' and 'entry done' because it waits for an exit that never
  // returns, and 'ready' because the start waits for that too.
  await second.says().toEqual([...leaving, 'exit 0'])
  await first.says().toContain('second orvo://tasks true')
  // Claiming the single instance must not create the root.
  expect(existsSync('/nowhere')).toBe(false)
})

test('a relaunch starts the same program with all of its environment, once this one has let go', async () => {
  // The new process inherits LINES and appends to the same file. It finds 'exit' there and does
  // not relaunch again, which ends the chain.
  const { says } = run(
    `
    app.setRoot('/nowhere/again')
    say('holds ' + await app.claimSingle() + ' ' + process.env.ANTHROPIC_API_KEY + ' ' + process.argv[2])
    if (!require('node:fs').readFileSync(process.env.LINES, 'utf8').includes('exit')) app.relaunch()
    void app.exit(0)`.replace('require(', 'process.getBuiltinModule('),
    ['an argument'],
    { ANTHROPIC_API_KEY: 'a-key' },
  )
  const once = [
    'holds true a-key an argument',
    'engines end',
    'entry done',
    'engines ended',
    'utilities killed',
    'exit 0',
  ]
  // The second 'holds true' shows that the lock was released before the new process asked for it.
  await says().toEqual([...once, ...once])
})
