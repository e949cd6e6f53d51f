/*
 * Drives the shell tool from call to result, with real processes in a temporary workspace and a
 * canned answer in place of the person's. Each test calls open(), which sets the shared thread and
 * returns a shell function together with the list of what was asked. The tests then compare what
 * the model reads with the stored item, the events sent and the files left behind.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { ProcessGroupRegistry } from '../../../node/process-groups.ts'
import type { CommandExecutionItem } from '../../../shared/daemon/thread-items.ts'
import type { ExecutionConfig } from '../../../shared/daemon/threads.ts'
import type { ApprovalDetail, AuthorizationResult, ToolCall } from '../../contracts.ts'
import { type ThreadFixture, threadFixture } from '../../thread.fixture.ts'
import { commandRunner } from './command-runner.ts'
import type { ShellCommandArgs } from './shell-command.ts'
import { shellTool } from './shell-tool.ts'

/**
 * Set by open() and read by finished() and the cleanup, so a test has to call open() before it
 * uses either.
 */
let thread: ThreadFixture
afterEach(() => thread.remove())

const ALLOWED: AuthorizationResult = { allowed: true, decision: 'human', reason: 'Approved by the person.' }

/** The tool over a real workspace and the real confinement; the person's answer is given. */
function open(config: Partial<ExecutionConfig> = {}, answer = ALLOWED) {
  thread = threadFixture(config)
  const asked: { rung: number; detail?: ApprovalDetail }[] = []
  const execute = shellTool({
    store: thread.store,
    // Records the rung and the detail of each request before it answers, so a test can also prove
    // that nobody was asked.
    authorize: async (_state, _turn, { rung }, detail) => {
      asked.push({ rung, ...(detail && { detail }) })
      return answer
    },
    run: commandRunner(new ProcessGroupRegistry(join(thread.base, 'runtime'))),
    executePatchTool: async ({ input, callId }) => ({ success: true, text: `${callId}: ${input.patch}` }),
  })
  // Fields in the second argument replace those of the fixture's call, which is how tests set a
  // signal or the time left.
  const shell = (input: ShellCommandArgs, call: Partial<ToolCall<ShellCommandArgs>> = {}) =>
    execute({ ...thread.call(input), ...call })
  return { shell, asked }
}

/**
 * The first item to complete, even where a test runs several commands.
 */
const finished = () => thread.completed()[0] as CommandExecutionItem

test('a command is shown as it will run, runs as it was shown, and tells what it did', async () => {
  const { shell, asked } = open()
  writeFileSync(join(thread.workspace, 'a.txt'), 'text')
  // Both streams, a written file that is read again and an exit code other than 0, all in one
  // command line.
  const result = await shell({ cmd: 'cat a.txt > b.txt; cat b.txt; echo oops >&2; exit 2' })
  expect(result).toEqual({ success: false, text: 'exit code: 2\nstdout:\ntext\nstderr:\noops\n' })
  expect(asked).toMatchObject([
    {
      rung: 2,
      detail: {
        kind: 'command',
        readPaths: [join(thread.workspace, 'a.txt'), join(thread.workspace, 'b.txt')],
        writePaths: [join(thread.workspace, 'b.txt')],
        sandbox: { profile: 'pending', networkAllowed: false },
      },
    },
  ])
  expect(finished()).toMatchObject({
    status: 'failed',
    decision: 'human',
    exitCode: 2,
    stdoutTail: 'text',
    stderrTail: 'oops\n',
    resultSummary: result.text,
  })
  // The item is announced once while it is pending and again when it starts to run. Then comes one
  // delta for each stream.
  expect(thread.sent.map(({ method }) => method)).toEqual([
    'item/started',
    'item/started',
    'item/commandExecution/outputDelta',
    'item/commandExecution/outputDelta',
    'item/completed',
  ])
})

test('what nobody was asked about cannot write', async () => {
  const { shell, asked } = open()
  writeFileSync(join(thread.workspace, 'a.txt'), 'text')
  expect(await shell({ cmd: 'cat a.txt' })).toMatchObject({ success: true })
  expect(asked[0]?.rung).toBe(0)
  // Rung 0 makes the run read-only. The roots seen here come from the decision of the spawn, which
  // has replaced the pending one that listed the configured roots.
  expect(finished().sandbox.writableRoots).toEqual([])
})

test('git is not harmless where the repository names programs for it to run', async () => {
  const { shell, asked } = open()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: thread.workspace })
  git('init', '-q')
  git('config', 'core.fsmonitor', 'true')
  await shell({ cmd: 'git status' })
  git('config', 'diff.external', './evil')
  await shell({ cmd: 'git status' })
  // The value "true" for core.fsmonitor switches on git's own monitor and names no program, so the
  // first status stays at rung 0. The external diff does name one, which lifts the second to rung
  // 2.
  expect(asked.map(({ rung }) => rung)).toEqual([0, 2])
})

test('git that nobody was asked about does not fetch, for which the repository could name a program', async () => {
  const { shell, asked } = open()
  const settings = [
    '[core] repositoryFormatVersion = 1',
    '[extensions] partialClone = o',
    '[protocol "ext"] allow = always',
  ]
  // A promisor remote is where git fetches objects that a partial clone lacks, and an ext::
  // address has git start a program for that. Here the program would print "ran".
  const remote =
    '[remote "o"] promisor = true\npartialCloneFilter = blob:none\nurl = ext::sh -c echo% ran% >&2'
  execFileSync('git', ['init', '-q'], { cwd: thread.workspace })
  appendFileSync(join(thread.workspace, '.git/config'), [...settings, remote].join('\n'))
  // Forty ones form a valid object name that the new repository does not hold, so showing it would
  // make git turn to the remote.
  const { text } = await shell({ cmd: `git show ${'1'.repeat(40)}` })
  expect([asked[0]?.rung, text]).toEqual([0, expect.not.stringContaining('\nran')])
})

test.each([
  [
    'a network request where the network is off',
    { networkMode: 'deny' },
    {},
    'Network access is disabled for this task.',
  ],
  [
    'a mission that is about to close',
    { mission: { spendCapMicroUsd: null, activeTimeLimitMs: 60_000 }, networkMode: 'ask-unrestricted' },
    { timeLeft: () => 60_500 },
    'This Mission segment is closing. Report a checkpoint now; the next segment can run the command.',
  ],
] satisfies [string, Partial<ExecutionConfig>, object, string][])(
  'nothing runs for %s',
  async (_, config, call, text) => {
    // Both cases ask for the network. The mission allows asking, so it gets past the network check
    // and fails on time: 60,500 ms less the reserve of 60,000 leaves 500, below the minimum of
    // 1000.
    const { shell } = open(config)
    const result = await shell({ cmd: 'touch ran', sandbox_permissions: ['network'] }, call)
    expect(result).toEqual({ success: false, text })
    expect(finished()).toMatchObject({ status: 'failed', resultSummary: text, networkRequested: true })
    // The missing file proves that the command never started, whatever the result says.
    expect(existsSync(join(thread.workspace, 'ran'))).toBe(false)
  },
)

test('a command that takes longer than its turn is stopped while the agent can still read why', async () => {
  const { shell } = open()
  const stopped = 'The command was stopped because it exceeded its time limit.'
  // Nine tenths of 2000 ms is 1800, which is less than the default limit of 120,000. Rounded down
  // to whole seconds, the text says 1 s.
  const { text } = await shell({ cmd: 'sleep 60' }, { timeLeft: () => 2000 })
  expect(text).toContain(`${stopped} The turn had 1 s left for it.\n`)
  // Here the turn would allow 54,000 ms, so the command's own limit of 1000 applies and the text
  // does not mention the turn.
  const itself = await shell({ cmd: 'sleep 60', timeout_ms: 1000 }, { timeLeft: () => 60_000 })
  expect(itself.text).toContain(`${stopped}\n`)
})

test('a refusal ends the call, and a hold also the turn', async () => {
  // The end cause has to reach the result, since that is what tells the caller to end the turn.
  const held = { allowed: false, decision: 'held', reason: 'Later.', endCause: 'approval_held' } as const
  const { shell } = open({}, held)
  expect(await shell({ cmd: 'touch ran' })).toEqual({
    success: false,
    text: 'Later.',
    decision: 'held',
    endCause: 'approval_held',
  })
  expect(finished()).toMatchObject({ status: 'interrupted', decision: 'held', resultSummary: 'Later.' })
  expect(existsSync(join(thread.workspace, 'ran'))).toBe(false)
})

test('a command that is refused for /tmp is told of its own temporary folder', async () => {
  const { shell } = open({}, { allowed: false, decision: 'denied', reason: 'No' })
  const { text } = await shell({ cmd: 'ls > /tmp/list' })
  expect(text).toBe('No. Keep temporary files in $TMPDIR, which lasts for one command.')
})

test('a working folder outside the workspace is refused before there is anything to show', async () => {
  const { shell } = open()
  // The folder is checked before the item is begun, so the call rejects and no event is left
  // without an end.
  await expect(shell({ cmd: 'ls', workdir: '..' })).rejects.toThrow('outside every selected workspace root')
  expect(thread.sent).toEqual([])
})

test('a working folder that does not exist is named before anybody is asked', async () => {
  const { shell, asked } = open()
  await expect(shell({ cmd: 'ls', workdir: 'gone' })).rejects.toThrow(
    `${join(thread.workspace, 'gone')} is not a folder.`,
  )
  expect(asked).toEqual([])
})

test('a patch that comes as a command goes to the patch tool', async () => {
  const { shell } = open()
  const cmd = '*** Begin Patch\n*** End Patch'
  expect(await shell({ cmd })).toEqual({ success: true, text: `call: ${cmd}` })
  expect(thread.sent).toEqual([])
})

// The first case exceeds the live limit by its text alone. In the second, a byte that arrives
// alone is charged 1 + 256 = 257, so 4,194,304 bytes of allowance show at least 16,320 of them.
test.each([
  ['at once', `print('x' * 6000000 + 'end')`],
  ['byte by byte', `import os; [os.write(1, b'x') for _ in range(300000)]; print('end')`],
])('a flood of output that comes %s is shown up to a limit, and its end is kept', async (_case, script) => {
  const { shell } = open()
  await shell({ cmd: `python3 -c "${script}"` })
  const shown = thread.sent.filter(({ method }) => method === 'item/commandExecution/outputDelta')
  // In how many pieces it comes depends on how busy the machine is; single bytes reach the limit first.
  expect(shown.map(({ params }) => (params as { chunk: string }).chunk).join('').length).toBeGreaterThan(
    16_000,
  )
  // Measured with the ids and names around each chunk, which the extra charge for a delta has to
  // cover.
  expect(JSON.stringify(shown).length).toBeLessThanOrEqual(4 * 1024 * 1024)
  // The output is plain ASCII, so the limit in bytes is also the length in characters.
  expect(finished().stdoutTail).toHaveLength(256 * 1024)
  expect(finished().stdoutTail.endsWith('xend\n')).toBe(true)
})

test('while a command runs, whoever looks sees its output so far; a fifth one has to wait', async () => {
  const { shell } = open()
  const controller = new AbortController()
  const running = Array.from({ length: 4 }, () =>
    shell({ cmd: 'echo begun; sleep 60' }, { signal: controller.signal }),
  )
  // The tails of a running item are getters, so each poll reads the output as it stands at that
  // moment.
  const tails = () => [...thread.state.items.values()].map(item => (item as CommandExecutionItem).stdoutTail)
  await expect.poll(tails).toEqual(Array(4).fill('begun\n'))
  expect((await shell({ cmd: 'true' })).text).toContain(
    'already has 4 commands running, which is the limit of 4',
  )
  // The four calls share this signal, so one abort stops them all.
  controller.abort()
  const [first] = await Promise.all(running)
  expect(first?.text).toBe(
    'The command was stopped because the run was interrupted.\nexit code: killed\nstdout:\nbegun\n',
  )
  expect(thread.completed().at(-1)).toMatchObject({ status: 'interrupted' })
  // Succeeds only if the stopped commands have given back their places in the count for this
  // thread.
  expect(await shell({ cmd: 'true' })).toMatchObject({ success: true })
})
