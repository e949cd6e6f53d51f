/*
 * Tests the claim between real processes and follows them by the lines they print: `holds`,
 * `lost`, or `heard` with the word of another start. All share one cache folder, so the name of
 * the root decides who competes. A timer keeps a holder running, even after it has released its
 * claim.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { programs } from './program.fixture.ts'

const { folder, write, remove } = programs()
const started: ChildProcess[] = []
afterAll(() => {
  for (const process of started) process.kill('SIGKILL')
  remove()
})

const program = await write(
  'claim',
  `import { claimSingle } from './node/single-instance-lock.ts'
   const [cache, root, word] = process.argv.slice(2)
   const release = await claimSingle(cache, root, { argv: [word], cwd: process.cwd() }, start => {
     console.log('heard ' + start.argv[0])
     if (start.argv[0] === 'leave') release()
   })
   console.log(release ? 'holds' : 'lost')
   if (release) setInterval(() => {}, 1000)`,
)

/** Starts one claimant; `next` answers its next line. */
function claim(root: string, word = '') {
  // The local name hides the global `process`, which is therefore reached through `globalThis`.
  const process = spawn(
    globalThis.process.execPath,
    [program, join(folder, 'cache'), join(folder, root), word],
    {
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  )
  started.push(process)
  const lines: string[] = []
  process.stdout.on('data', data => lines.push(...String(data).trim().split('\n')))
  // Each try takes a line off the list, so a line that does not match is dropped and the wait goes
  // on.
  return { process, lines, next: () => expect.poll(() => lines.shift()) }
}

test('of 20 starts at once one holds the claim and hears of all others', async () => {
  const words = Array.from({ length: 20 }, (_, index) => String(index))
  const claims = words.map(word => claim('crowd', word))
  // `lost` is printed only after the holder has answered that it took the start, so 19 of them
  // mean 19 deliveries.
  await expect.poll(() => claims.filter(({ lines }) => lines.includes('lost')).length).toBe(19)

  const holders = claims.filter(({ lines }) => lines.includes('holds'))
  expect(holders).toHaveLength(1)
  const others = words.filter((_, index) => claims[index] !== holders[0])
  const heard = holders[0]?.lines.filter(line => line !== 'holds').map(line => line.replace('heard ', ''))
  expect(heard?.sort()).toEqual(others.sort())
})

test('a claim is free again after a crash and when it is given up, and counts for its root only', async () => {
  const crashed = claim('one')
  await crashed.next().toBe('holds')
  const elsewhere = claim('two')
  await elsewhere.next().toBe('holds')
  crashed.process.kill('SIGKILL')

  const second = claim('one')
  await second.next().toBe('holds')
  await claim('one', 'leave').next().toBe('lost')
  await second.next().toBe('heard leave')
  // The process of `second` is still alive here, so the claim became free by its release and not
  // by its exit.
  await claim('one').next().toBe('holds')
})
