import { existsSync } from 'node:fs'
import type { ProcessGroupRegistry } from '../../node/process-groups.ts'
import { confinement } from '../../node/sandbox/confinement.ts'
import { profileFile } from '../../node/sandbox/macos/profile.ts'
import { policyOf, type Reach } from '../../node/sandbox/policy.ts'
import { sandboxedProgram } from '../../node/sandbox/sandboxed-program.ts'
import { withScratchFolder } from '../../node/sandbox/scratch-folder.ts'
import type { SandboxDecision } from '../../shared/daemon/thread-items.ts'
import { assertExecAllowed } from './denied-programs.ts'
import { makeOutputPipes } from './process/output-pipes.ts'
import { type ProcessOutcome, runProcess } from './process/run-process.ts'
import { parseViolations, type SandboxViolation } from './violations.ts'

export interface SpawnRequest extends Omit<Reach, 'program'> {
  threadId: string
  /** The command line as the model wrote it. */
  command: string
  timeoutMs: number
  login: boolean
  onStdout?: (chunk: string) => void
  onStderr?: (chunk: string) => void
  signal?: AbortSignal
}

export interface SpawnResult extends ProcessOutcome {
  violations: SandboxViolation[]
  decision: SandboxDecision
  durationMs: number
}

/**
 * Models write for bash. On many a Linux /bin/sh is a smaller shell, which takes `src/{a,b}` for one name and
 * `make &> log` for a success. On a Mac it is bash in its POSIX mode, where `echo -n x` prints "-n x".
 */
const SHELL = existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh'

/**
 * Runs one command line, confined. There is no other way to run one: where the machine has no confinement,
 * this fails before anything starts.
 */
export async function spawnSandboxed(
  request: SpawnRequest,
  registry: ProcessGroupRegistry,
): Promise<SpawnResult> {
  const startedAt = Date.now()
  const { signal } = request
  refuseInterrupted(signal, 'interrupted before command launch')
  await confinement()
  await assertExecAllowed(request.command, request.cwd, request.execDenylist)
  refuseInterrupted(signal, 'interrupted during command security checks')

  return withScratchFolder(async scratch => {
    const policy = await policyOf({ ...request, program: 'command' }, scratch)
    const shell = [SHELL, request.login ? '-lc' : '-c', request.command]
    const [program] = await Promise.all([sandboxedProgram(policy, shell, signal), makeOutputPipes(scratch)])
    refuseInterrupted(signal, 'interrupted before command launch')
    const env = { ...program.env, AGENT_THREAD_ID: request.threadId }
    const outcome = await runProcess({ ...program, env, scratch }, request, registry)
    return {
      ...outcome,
      violations: parseViolations(outcome.stderrTail),
      decision: decisionOf(request, scratch),
      durationMs: Date.now() - startedAt,
    }
  })
}

function refuseInterrupted(signal: AbortSignal | undefined, message: string): void {
  if (signal?.aborted) throw new Error(message)
}

const decisionOf = (request: SpawnRequest, scratch: string): SandboxDecision => ({
  sandboxed: true,
  profile: profileFile(scratch),
  networkAllowed: request.allowUnrestrictedNetwork,
  writableRoots: request.readOnly ? [] : [request.cwd, ...request.writableRoots],
  reason: request.allowUnrestrictedNetwork
    ? 'deny-by-default SBPL profile; outbound network allowed for this human-approved command only'
    : 'deny-by-default SBPL profile; no network egress',
})
