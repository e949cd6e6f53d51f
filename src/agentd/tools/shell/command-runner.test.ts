/*
 * Runs one real sandboxed command in the root of this repository and checks that the answer
 * explains the failure. The sandbox lists that root as writable, so the refusal can only come from
 * the write denylist that the runner adds itself.
 */
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ProcessGroupRegistry } from '../../../node/process-groups.ts'
import { toolContext } from '../../safety/tool-context.ts'
import { threadFixture } from '../../thread.fixture.ts'
import { commandRunner } from './command-runner.ts'
import { prepareShellCommand } from './shell-command.ts'

test("a command that cannot write to our own program's folder tells why", async () => {
  const { base, state, remove } = threadFixture()
  onTestFinished(remove)
  const workspaceRoot = resolve(import.meta.dirname, '../../../..')
  const sandbox = { ...state.config.sandbox, readableRoots: [workspaceRoot], writableRoots: [workspaceRoot] }
  const context = await toolContext({ config: { ...state.config, workspaceRoot, sandbox } })
  const command = await prepareShellCommand({ cmd: 'sh -c "touch README.md"' }, context)
  const signal = new AbortController().signal
  const rest = { readOnly: false, timeoutMs: 10_000, signal, onStdout: () => {}, onStderr: () => {} }
  const run = commandRunner(new ProcessGroupRegistry(join(base, 'runtime')))
  const { text } = await run(command, { threadId: 'thread', sandbox, ...rest })
  // The explanation stands in front of the exit code and is added only when that code is not 0, so
  // the pattern is anchored at the start.
  expect(text).toMatch(/^No task may change Orvo itself, which runs from .+\.\nexit code: 1\n/)
})
