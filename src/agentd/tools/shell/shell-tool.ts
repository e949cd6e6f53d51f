/*
 * Carries a shell call through its whole life: prepare, classify, ask, run and record. The item is
 * begun before anybody is asked, and every later return finishes it, so a refusal is recorded just
 * as a run is. Output flows from the runner into the live output, which publishes it and keeps the
 * tails that the item shows. A call that cannot be prepared throws, and one that is really a patch
 * goes to the patch tool; neither leaves an item here.
 */
import type { CommandExecutionItem, SandboxDecision } from '../../../shared/daemon/thread-items.ts'
import { now } from '../../../shared/identifiers.ts'
import { refusalOf } from '../../approval/refusal.ts'
import type { Authorize, ThreadStore, ToolCall, ToolResult } from '../../contracts.ts'
import { interceptHeredocPatch } from '../../editing/heredoc-patch.ts'
import type { ApplyPatchArgs } from '../../editing/patch-tool.ts'
import { classifyCall } from '../../safety/classifier.ts'
import { toolContext } from '../../safety/tool-context.ts'
import { beginItem, newItem, startItem } from '../../threads/timeline.ts'
import type { RunCommand } from './command-runner.ts'
import { liveOutput } from './live-output.ts'
import { type PreparedCommand, prepareShellCommand, type ShellCommandArgs } from './shell-command.ts'

/** What a mission keeps free before its turn must end, to report where it stands. */
const MISSION_CHECKPOINT_RESERVE_MS = 60_000

export interface ShellServices {
  store: ThreadStore
  authorize: Authorize
  run: RunCommand
  executePatchTool(call: ToolCall<ApplyPatchArgs>): Promise<ToolResult>
}

/** Models are used to working there, but the sandbox has a folder of its own for it. */
const isTemporary = (path: string): boolean => /^(?:\/private)?\/tmp(?:\/|$)/.test(path)
const TEMPORARY_FILES = 'Keep temporary files in $TMPDIR, which lasts for one command.'

export function shellTool(
  services: ShellServices,
): (call: ToolCall<ShellCommandArgs>) => Promise<ToolResult> {
  const { store, authorize, run, executePatchTool } = services

  return async function executeShellTool(call) {
    const { state, turn, callId, signal } = call
    const { config } = state
    const threadId = state.thread.id
    const context = await toolContext(state)
    const prepared = await prepareShellCommand(call.input, context)
    const patch = interceptHeredocPatch(prepared.command)
    // Has to come before the item is begun, or the call would leave a command in the timeline that
    // never runs.
    if (patch !== undefined) return executePatchTool({ ...call, input: { patch } })

    const { command, argvTokens, cwd, readPaths, writePaths, deferredExecutionPaths, wantsNetwork } = prepared
    const classification = classifyCall({
      tool: 'shell_command',
      argvTokens,
      command,
      commandAction: prepared.action,
      cwd,
      readPaths,
      writePaths,
      deferredExecutionPaths,
      networkRequested: wantsNetwork,
      policy: context.policy,
    })
    const sandbox = pendingDecision(prepared, config.sandbox.writableRoots)
    // The decision starts as denied, so a call refused before anybody is asked is recorded
    // correctly without setting it.
    const item: CommandExecutionItem = {
      ...newItem(turn.id),
      type: 'commandExecution',
      callId,
      command,
      argvTokens,
      cwd,
      action: prepared.action,
      status: 'pending',
      stdoutTail: '',
      stderrTail: '',
      sandbox,
      rung: classification.rung,
      decision: 'denied',
      networkRequested: wantsNetwork,
      reversible: false,
    }
    const finish = beginItem(store, state, item)
    const elapsed = () => ({ durationMs: now() - item.createdAt })
    const refuse = (text: string): ToolResult => {
      finish({ status: 'failed', resultSummary: text, ...elapsed() })
      return { success: false, text }
    }

    // Checked before authorize, so nobody is asked to approve what the task's settings rule out.
    if (wantsNetwork && config.networkMode === 'deny')
      return refuse('Network access is disabled for this task.')

    const facts = { callId, command, argvTokens, cwd, readPaths, writePaths, wantsNetwork, sandbox }
    const answer = await authorize(state, turn, classification, { kind: 'command', ...facts }, signal)
    const { decision } = answer
    if (!answer.allowed) {
      const refusal = refusalOf(answer)
      finish({ decision, ...refusal.item, ...elapsed() })
      // The hint depends on the paths that the classifier found outside the roots: "/tmp/list" and
      // "/private/tmp" bring it, "/tmpfile" does not.
      return classification.outsideRootPaths.some(isTemporary)
        ? { ...refusal.result, text: `${answer.reason}. ${TEMPORARY_FILES}` }
        : refusal.result
    }

    // The time left is read only now, after the wait for an answer, so that the wait can count
    // against it.
    const timeoutMs = Math.min(prepared.timeoutMs, mostTimeFor(call))
    // The arguments cannot ask for less than 1000 ms, so only the time left in the turn can lead
    // here.
    if (timeoutMs < 1000) {
      return refuse(
        'This Mission segment is closing. Report a checkpoint now; the next segment can run the command.',
      )
    }

    const output = liveOutput(store, threadId, item.id)
    startItem(store, state, {
      ...item,
      decision,
      status: 'running',
      // Worked out when somebody looks: a command may write thousands of small pieces.
      get stdoutTail() {
        // The getter must stay on this object: spreading or copying it would freeze the tail at
        // its value of that moment.
        return output.stdoutTail()
      },
      get stderrTail() {
        return output.stderrTail()
      },
    })
    const { success, text, spawn } = await run(prepared, {
      threadId,
      sandbox: config.sandbox,
      readOnly: classification.rung === 0,
      timeoutMs,
      signal,
      onStdout: output.onStdout,
      onStderr: output.onStderr,
    })
    // Success is tested first, so a command that exits with 0 counts as completed even if the
    // signal was aborted meanwhile. When nothing ran there is no spawn: the pending sandbox
    // decision stays, and the duration counts from the item's creation, the wait for an answer
    // included. A killed command has no numeric exit code, so the field is left out.
    finish({
      status: success ? 'completed' : signal.aborted ? 'interrupted' : 'failed',
      decision,
      stdoutTail: output.stdoutTail(),
      stderrTail: output.stderrTail(),
      resultSummary: text,
      ...(spawn ? { sandbox: spawn.decision, durationMs: spawn.durationMs } : elapsed()),
      ...(typeof spawn?.exitCode === 'number' && { exitCode: spawn.exitCode }),
    })
    return { success, text }
  }
}

/**
 * What the person sees before anything runs. It states what the command asks for, and the decision
 * of the spawn takes its place afterwards.
 */
const pendingDecision = ({ wantsNetwork }: PreparedCommand, writableRoots: string[]): SandboxDecision => ({
  sandboxed: true,
  profile: 'pending',
  networkAllowed: wantsNetwork,
  writableRoots,
  reason: wantsNetwork
    ? 'outbound network requested; it will remain denied unless this exact command is approved'
    : 'deny-by-default confinement with no network egress',
})

/** A command that ended with its turn could not tell the agent what it printed, or that it takes too long. */
function mostTimeFor({ state, timeLeft = () => Number.POSITIVE_INFINITY }: ToolCall<unknown>): number {
  // A mission with 90,000 ms left gives a command 30,000, and one with less than the reserve gives
  // a negative number, which the caller refuses. Any other turn with 10,000 ms left gives 9000.
  // Without a timeLeft the result is infinite, so the command's own limit applies.
  return Math.floor(state.config.mission ? timeLeft() - MISSION_CHECKPOINT_RESERVE_MS : timeLeft() * 0.9)
}
