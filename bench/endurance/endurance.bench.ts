/**
 * Keeps the whole application busy for a long time, then deletes every task: what is left beyond the state before is
 * a leak. That state is taken after a warm-up, because compiled code and parts that load on demand are meant to stay.
 */

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ConversationSummary as Task } from '../../src/shared/tasks/tasks.ts'
import { goTo, untilReady } from '../../tests/harness/page/interface.ts'
import { startReadyOrvo } from '../../tests/harness/ready-orvo.ts'
import { type Inspector, inspect } from './inspector.ts'
import { descriptorsOf, processesAt } from './processes.ts'
import { TURNS } from './turns.ts'

const TASKS = 20
const TURN_COUNT = Number(process.env.ORVO_TURNS ?? 500)
const WARM_UP_TURNS = 42
/** After so many turns a task is deleted, and a new one takes its place. */
const TURNS_PER_DELETION = 23
/** Once the work stops, the engines first collect garbage and write their caches. */
const SETTLE_SECONDS = 20
const IDLE_SECONDS = 60
/** The engines go on compiling long after the warm-up. */
const ALLOWED_KIB = 3072
/** The home screen is not always quite the same. One node left by each deleted task would be more. */
const ALLOWED_NODES = 20

if (process.platform !== 'linux') {
  console.log('Skipped: it reads /proc.')
  process.exit()
}

const orvo = await startReadyOrvo({ env: { NODE_OPTIONS: '--inspect=127.0.0.1:0' } })
const { page } = orvo
const home = dirname(orvo.root)
const inspectors: Inspector[] = []
let played = 0

try {
  await untilReady(page)
  // Without a graphics card, drawing the spinners takes most of the run's time.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  const measure = await attachProbes()
  await deleteTasks(await play(WARM_UP_TURNS))
  const before = await measure()
  const tasks = await play(TURN_COUNT)
  const busy = await measure()
  const idle = await idleShare()
  await deleteTasks(tasks)
  const after = await measure()

  console.log(`Before ${TURN_COUNT} turns, after them, and once their ${TASKS} tasks are deleted:`)
  for (const [what, figure] of Object.entries(after)) {
    const allowed = what.endsWith('KiB') ? ALLOWED_KIB : what.endsWith('nodes') ? ALLOWED_NODES : 0
    report(figure <= (before[what] ?? 0) + allowed, `${what}: ${before[what]}, ${busy[what]}, ${figure}`)
  }
  report(idle < 2, `all processes while idle: ${idle.toFixed(2)} % of a core, target 2 %`)

  for (const inspector of inspectors.splice(0)) inspector.close()
  await orvo.quit()
  const left = [...processesAt(home).map(({ command }) => command), ...readdirSync(join(home, 'tmp'))]
  report(left.length === 0, `processes and temporary files after quitting: ${left.join(', ') || 'none'}`)
} finally {
  // A process with a debugger attached does not end.
  for (const inspector of inspectors) inspector.close()
  await orvo.end()
}

function report(met: boolean, text: string): void {
  console.log(`${met ? '✓' : '✗'} ${text}`)
}

/** Shows the tasks in turn, with one turn each time, and answers those that exist at the end. */
async function play(count: number): Promise<Task[]> {
  const tasks: Task[] = []
  for (let turn = 0; turn < count; turn++) {
    const mark = `loaf${++played}x`
    if (turn >= TASKS && turn % TURNS_PER_DELETION === 0) await deleteTasks(tasks.splice(0, 1))
    const next = tasks.length === TASKS ? tasks.shift() : undefined
    const task = next ?? (await orvo.createTask({ cwd: orvo.workspace, title: `Since ${mark}` }))
    tasks.push(task)
    await show(task)
    await TURNS[turn % TURNS.length]?.(orvo, mark)
    const { lastError } = await orvo.settled(task.id)
    if (lastError) throw new Error(`Turn ${played} failed: ${lastError}`)
  }
  return tasks
}

async function show(task: Task): Promise<void> {
  await goTo(page, `/conversation/${task.id}`)
  await menuOf(task).waitFor()
}

function menuOf({ title }: Task) {
  return page.getByRole('main').getByRole('button', { name: `More options for ${title}` })
}

/** As the person does it, because the page too keeps things for a task. */
async function deleteTasks(tasks: Task[]): Promise<void> {
  for (const task of tasks) {
    await show(task)
    await menuOf(task).click()
    await page.getByRole('menuitem', { name: 'Delete' }).click()
    await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
}

/** In percent of one core. */
async function idleShare(): Promise<number> {
  const cpu = () => processesAt(home).reduce((sum, { cpu }) => sum + cpu, 0)
  await sleep(SETTLE_SECONDS * 1000)
  const before = cpu()
  await sleep(IDLE_SECONDS * 1000)
  return (100 * (cpu() - before)) / IDLE_SECONDS
}

async function attachProbes(): Promise<() => Promise<Record<string, number>>> {
  const daemonPid = processesAt(home).find(({ command }) => command.includes('Agent Runtime'))?.pid
  if (!daemonPid) throw new Error('The daemon does not run.')
  // The daemon takes no options from the environment; this signal opens its inspector.
  process.kill(daemonPid, 'SIGUSR1')
  const daemonLog = join(orvo.root, 'logs/agentd.log')
  const main = await inspect(orvo.printed)
  const daemon = await inspect(() => (existsSync(daemonLog) ? readFileSync(daemonLog, 'utf8') : ''))
  inspectors.push(main, daemon)
  const session = await page.context().newCDPSession(page)

  return async () => {
    // For what closes with a delay, such as a connection that is kept alive.
    await sleep(6000)
    for (let round = 0; round < 2; round++) await session.send('HeapProfiler.collectGarbage')
    const { nodes, jsEventListeners } = await session.send('Memory.getDOMCounters')
    return {
      ...(await nodeFigures('main process', main, orvo.pid)),
      ...(await nodeFigures('daemon', daemon, daemonPid)),
      'page, heap in KiB': Math.round((await session.send('Runtime.getHeapUsage')).usedSize / 1024),
      'page, DOM nodes': nodes,
      'page, event listeners': jsEventListeners,
      processes: processesAt(home).length,
      'temporary files': ['tmp', 'data/runtime'].flatMap(folder => readdirSync(join(home, folder))).length,
    }
  }
}

async function nodeFigures(name: string, inspector: Inspector, pid: number) {
  for (let round = 0; round < 2; round++) await inspector.send('HeapProfiler.collectGarbage')
  const { heapUsed, external } = await inspector.evaluate<NodeJS.MemoryUsage>('process.memoryUsage()')
  return {
    [`${name}, heap and buffers in KiB`]: Math.round((heapUsed + external) / 1024),
    [`${name}, timers and handles`]: await inspector.evaluate<number>(
      'process.getActiveResourcesInfo().length',
    ),
    [`${name}, descriptors`]: descriptorsOf(pid),
  }
}
