/*
 * Starts real Node programs through one shared `utilityHost` and checks what their parent sees:
 * whole texts in order, a turn for each, and a single end with its code. The programs are written
 * into a temporary folder as source text. The last two tests go around the host, to see what
 * becomes of a child without its parent.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, expect, test } from 'vitest'
import type { Utility } from '../contract.ts'
import { programs } from './program.fixture.ts'
import { utilityHost } from './utility.ts'

const { folder, write: program, remove } = programs()
const host = utilityHost()

const start = (file: string, cwd = folder) =>
  host.start(file, { cwd, env: { ONLY: 'this' }, title: 'orvo-test' })

/** All that a process reports, in order, until it has ended. */
function reports(utility: Utility): Promise<string[]> {
  const seen: string[] = []
  utility.on('started', () => seen.push('started'))
  utility.on('message', text => seen.push(text))
  // The timer hands over the same array that the listeners fill, so a late event would show up
  // after `ended`.
  return new Promise(resolve =>
    utility.on('ended', ({ code }) => {
      seen.push(`ended ${code}`)
      // Long enough for anything that wrongly comes after the end.
      setTimeout(resolve, 50, seen)
    }),
  )
}

afterAll(() => {
  // Ends what a failed test left running, before its folder is removed.
  host.killAll()
  remove()
})

test('texts arrive whole, in order, both ways, and none is lost by leaving', async () => {
  const echo = await program(
    'echo',
    `import { parentPort as port } from './child.ts'
     await new Promise(resolve => setTimeout(resolve, 100)) // what is posted meanwhile waits
     port.onMessage(text => {
       port.post(text)
       if (text === 'end') void port.exit(7)
     })`,
  )
  // Ends in characters of two, four and no valid UTF-8 bytes: a lone surrogate would come back
  // changed from a channel that encodes texts that way.
  const big = `${'x'.repeat(64 * 1024 * 1024)}é\u{1f600}\ud800`
  const utility = start(echo)
  const all = reports(utility)
  const texts = ['first', big, '', 'last']
  // Posted at once, before the child has started or listens.
  for (const text of texts) utility.post(text)
  // Leaving waits half a second for what was posted, too short for the big one on a busy machine.
  utility.on('message', text => text === 'last' && utility.post('end'))

  const seen = await all
  // Compared by hand: a difference in the big text would print all of it.
  expect(seen.map(text => (text === big ? 'big' : text.slice(0, 20)))).toEqual([
    'started',
    'first',
    'big',
    '',
    'last',
    'end',
    'ended 7',
  ])
  // The channel is closed by now; neither call may throw.
  utility.post('dropped')
  utility.kill()
})

test('each text has a turn of its own, on either side', async () => {
  // Waits in microtasks and a tick, which all run before the event loop goes on. Were two texts
  // delivered in one turn, `in 2` would come before `out 1`.
  const settled = `async (text, done) => {
    for (let i = 0; i < 3; i++) await null
    await new Promise(resolve => process.nextTick(resolve))
    done(text)
  }`
  const child = await program(
    'turns',
    `import { parentPort as port } from './child.ts'
     const handle = ${settled}
     const seen = []
     port.onMessage(text => {
       seen.push('in ' + text)
       void handle(text, text => seen.push('out ' + text))
       if (text === '3') setTimeout(() => { for (const line of seen) port.post(line); void port.exit(0) }, 20)
     })`,
  )
  const utility = start(child)
  const order: string[] = []
  utility.on('message', async text => {
    order.push(`got ${text}`)
    await new Promise(resolve => process.nextTick(resolve))
    order.push(`settled ${text}`)
  })
  const all = reports(utility)
  for (const text of ['1', '2', '3']) utility.post(text)

  const childOrder = ['in 1', 'out 1', 'in 2', 'out 2', 'in 3', 'out 3']
  expect(await all).toEqual(['started', ...childOrder, 'ended 0'])
  expect(order).toEqual(childOrder.flatMap(line => [`got ${line}`, `settled ${line}`]))
})

test('an end is told by one whole number, after the reason on standard error', async () => {
  // Node itself starts and then fails to find the file, so `started` comes before code 1.
  const missing = start(join(folder, 'nowhere.mjs'))
  const [why, seen] = await Promise.all([text(missing.stderr), reports(missing)])
  expect(why).toContain('nowhere.mjs')
  expect(seen).toEqual(['started', 'ended 1'])

  // With no such working folder the process cannot be created: no `started`, and -1 in place of an
  // exit code.
  expect(await reports(start('any.mjs', join(folder, 'nowhere')))).toEqual(['ended -1'])

  const stubborn = start(
    await program(
      'stubborn',
      `import { parentPort as port } from './child.ts'
       process.on('SIGTERM', () => {})
       port.post([process.title, process.env.ONLY, process.env.PATH].join())`,
    ),
  )
  stubborn.on('message', () => stubborn.kill())
  // The child ignores SIGTERM, but `kill` sends SIGKILL, signal 9: 128 + 9 = 137. The text ends in
  // a comma because `PATH` is undefined there.
  expect(await reports(stubborn)).toEqual(['started', 'orvo-test,this,', 'ended 137'])
})

test('the child ends when its parent was killed', async () => {
  const child = await program(
    'child',
    `import { parentPort as port } from './child.ts'; port.post(String(process.pid))`,
  )
  const parent = await program(
    'parent',
    `import { utilityHost } from './node/utility.ts'
     const utility = utilityHost().start(${JSON.stringify(child)}, { cwd: '.', env: {}, title: 'child' })
     utility.on('message', pid => console.log(pid))`,
  )
  // This name hides the global `process`, hence `globalThis` for the path of Node.
  const process = spawn(globalThis.process.execPath, [parent], { cwd: folder })
  // The child's pid arrives through the parent, so both are running when the parent is killed.
  const pid = await new Promise<string>(resolve =>
    process.stdout.once('data', data => resolve(String(data).trim())),
  )
  // SIGKILL leaves the parent no chance to stop its child.
  process.kill('SIGKILL')
  // Nobody may be there to collect it, so a dead process can still be listed.
  const state = () => spawnSync('ps', ['-o', 'stat=', '-p', pid]).stdout.toString().trim()
  await expect.poll(state).toMatch(/^(Z.*)?$/)
})

test('started any other way there is no port', async () => {
  const file = await program('alone', `import { parentPort } from './child.ts'; console.log(parentPort)`)
  expect(execFileSync(globalThis.process.execPath, [file]).toString()).toBe('null\n')
})
