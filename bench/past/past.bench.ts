/**
 * What years of use cost: a data folder with many tasks against one with few, half filled and full. `ORVO_TASKS` sets
 * how many are many; 6000 is three years of daily work.
 */

import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { RuntimeHealth } from '../../src/shared/application.ts'
import { firstValue } from '../../tests/harness/procedures.ts'
import { type ReadyOrvo, startReadyOrvo } from '../../tests/harness/ready-orvo.ts'
import { inspect } from '../endurance/inspector.ts'
import { median, report, timed } from '../runner.ts'
import { type PlayedTask, playTask, seedTasks } from './seed.ts'

const TASKS = Number(process.env.ORVO_TASKS ?? 1500)
const FEW_TASKS = 20
const ROUNDS = 5
/** The played task, so many times over, is a long one: some 20 MB of log. */
const LONG = 25

interface Home {
  path: string
  longTask: string
  /** Each round deletes one. */
  tasks: string[]
}

const FIGURES = {
  ready: { what: "from the application's start until the agent is ready", target: { times: 1.3 } },
  memory: { what: "the daemon's memory after the start", target: { times: 1.5 }, unit: 'MB' },
  library: { what: 'listing the files of the Library', target: { times: 2 } },
  opening: { what: 'opening an old long task', target: { times: 2 } },
  deletion: { what: 'deleting a task', target: { times: 2 } },
  stall: { what: 'the longest stall of the main process', target: { ms: 100 } },
}
type Figures = Record<keyof typeof FIGURES, number>
const NAMES = Object.keys(FIGURES) as (keyof Figures)[]

const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
try {
  const played = await playTask(join(folder, 'played'))
  const few = await makeHome('few', played)
  const many = await makeHome('many', played)
  await seed(few, played, FEW_TASKS)
  await seed(many, played, TASKS / 2)
  const half = await measure(many, few)
  await seed(many, played, TASKS / 2)
  const whole = await measure(many, few)
  for (const name of NAMES) {
    const { what, ...goal } = FIGURES[name]
    report({ what: `${what}, with ${TASKS} tasks against ${FEW_TASKS}`, ...goal, ...whole[name] })
    console.log(`  ${(whole[name].figure / half[name].figure).toFixed(2)}× of what it is with half of them`)
  }
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
}

async function makeHome(name: string, played: PlayedTask): Promise<Home> {
  const path = join(folder, name)
  const orvo = await startReadyOrvo({ home: path, fixture: 'reply' })
  await orvo.end()
  const [longTask = ''] = await seedTasks(orvo.root, played, { count: 1, times: LONG })
  return { path, longTask, tasks: [] }
}

async function seed({ path, tasks }: Home, played: PlayedTask, count: number): Promise<void> {
  tasks.push(...(await seedTasks(join(path, 'data'), played, { count })))
}

async function measure(many: Home, few: Home) {
  const runs: { many: Figures; few: Figures }[] = []
  for (let round = 0; round < ROUNDS; round++) runs.push({ few: await use(few), many: await use(many) })
  const figures = (name: keyof Figures) => {
    // What happens once a day, such as clearing out old records, comes with the first run alone.
    const typical = name === 'stall' ? (values: number[]) => Math.max(...values) : median
    return { figure: typical(runs.map(run => run.many[name])), base: typical(runs.map(run => run.few[name])) }
  }
  return Object.fromEntries(NAMES.map(name => [name, figures(name)])) as Record<
    keyof Figures,
    ReturnType<typeof figures>
  >
}

/** Starts the application and does what a person does with their past. */
async function use({ path, longTask, tasks }: Home): Promise<Figures> {
  const started = performance.now()
  const env = { NODE_OPTIONS: '--inspect=127.0.0.1:0' }
  const orvo = await startReadyOrvo({ home: path, fixture: 'reply', env })
  const main = await inspect(orvo.printed)
  try {
    await main.evaluate(
      `void (globalThis.delay = process.getBuiltinModule('perf_hooks').monitorEventLoopDelay()).enable()`,
    )
    while ((await orvo.query<RuntimeHealth>('system.runtimeHealth')).state !== 'healthy') await sleep(20)
    const ready = performance.now() - started
    // Whatever the start leaves for later has its turn.
    await sleep(1000)
    return {
      ready,
      memory: memoryOf(orvo),
      library: await timed(() => orvo.query('artifacts.list', {})),
      opening: await timed(() =>
        firstValue(orvo.page, 'conversations.messages', { conversationId: longTask }),
      ),
      deletion: await timed(() => orvo.mutate('conversations.delete', { conversationId: tasks.pop() })),
      stall: (await main.evaluate<number>('delay.max')) / 1e6,
    }
  } finally {
    // A process with a debugger attached does not end.
    main.close()
    await orvo.end()
  }
}

/** The daemon's, in megabytes. */
function memoryOf(orvo: ReadyOrvo): number {
  const pid = /agentd_started.*?pid\D+(\d+)/.exec(orvo.printed())?.[1] ?? ''
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', pid])) / 1024
}
