import { execFile } from 'node:child_process'
import { mkdtemp, realpath, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { homeFolder } from '../../node/home-folder.ts'
import { contains, resolveExistingAncestor } from '../../node/path-guard/path-guard.ts'
import { resolveReadDenylist } from '../../node/path-guard/protected-paths.ts'
import type { ProcessGroupRegistry } from '../../node/process-groups.ts'
import { confinement, SandboxUnavailableError } from '../../node/sandbox/confinement.ts'
import { cachesIn, childEnv } from '../../node/sandbox/environment.ts'
import { copyGitIdentity } from '../../node/sandbox/git-identity.ts'
import { compileSbpl, profileFile } from '../../node/sandbox/macos/profile.ts'
import type { ProfileInput } from '../../node/sandbox/policy.ts'
import type { SandboxDecision } from '../../shared/daemon/thread-items.ts'
import { assertExecAllowed } from './denied-programs.ts'
import { makeOutputPipes } from './process/output-pipes.ts'
import { type ProcessOutcome, runProcess } from './process/run-process.ts'
import { parseViolations, type SandboxViolation } from './violations.ts'

export interface SpawnRequest {
  threadId: string
  /** The command line as the model wrote it. */
  command: string
  /** This folder and the roots have their links resolved. */
  cwd: string
  writableRoots: readonly string[]
  /** Keeps the command from writing any of them. */
  readOnly: boolean
  readDenylist: readonly string[]
  execDenylist: readonly string[]
  userDataDir: string
  timeoutMs: number
  login: boolean
  /** Only for a command whose network request the person approved. */
  allowUnrestrictedNetwork: boolean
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
  const confined = await confinement()
  if (!confined) throw new SandboxUnavailableError()
  await assertExecAllowed(request.command, request.cwd, request.execDenylist)
  refuseInterrupted(signal, 'interrupted during command security checks')

  const scratch = await realpath(await mkdtemp(join(tmpdir(), 'orvo-sbx-')))
  try {
    const policy = await policyOf(request, scratch)
    await writeFile(profileFile(scratch), compileSbpl(policy), { mode: 0o600 })
    const shell = ['/bin/sh', request.login ? '-lc' : '-c', request.command]
    const [program, gitIdentity] = await Promise.all([
      confined(policy, shell, signal),
      copyGitIdentity(policy),
      makeOutputPipes(scratch),
    ])
    refuseInterrupted(signal, 'interrupted before command launch')
    const reachesHome = [request.cwd, ...request.writableRoots].some(root => contains(root, policy.homeDir))
    const env = {
      ...childEnv(request.threadId, scratch),
      ...(!reachesHome && cachesIn(scratch)),
      GIT_CONFIG_GLOBAL: gitIdentity,
    }
    const outcome = await runProcess({ ...program, cwd: request.cwd, env, scratch }, request, registry)
    return {
      ...outcome,
      violations: parseViolations(outcome.stderrTail),
      decision: decisionOf(request, scratch),
      durationMs: Date.now() - startedAt,
    }
  } finally {
    await removeTree(scratch)
  }
}

function refuseInterrupted(signal: AbortSignal | undefined, message: string): void {
  if (signal?.aborted) throw new Error(message)
}

async function policyOf(request: SpawnRequest, scratch: string): Promise<ProfileInput> {
  const workspace = [request.cwd, ...request.writableRoots]
  const tooWide = workspace.find(folder => contains(folder, scratch))
  if (tooWide !== undefined) {
    // With the scratch folders inside the workspace, a running command could rewrite the sandbox files of the next.
    throw new Error(`Commands cannot run in ${tooWide}: it holds the system's folder for temporary files.`)
  }
  const homeDir = homeFolder()
  const denied = resolveReadDenylist(homeDir, [...request.readDenylist, request.userDataDir])
  // Both as they are named and as they lead: a link is denied, and so is what is behind it.
  const real = await Promise.all(denied.map(resolveExistingAncestor))
  return {
    cwd: request.cwd,
    writableRoots: request.writableRoots,
    readOnly: request.readOnly,
    readDenylist: [...denied, ...real],
    execDenylist: request.execDenylist,
    userDataDir: request.userDataDir && (await resolveExistingAncestor(request.userDataDir)),
    homeDir,
    tmpDir: scratch,
    allowUnrestrictedNetwork: request.allowUnrestrictedNetwork,
  }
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

/**
 * Uses `rm`, not `fs.rm`, which walks by paths: a process of the command may live a moment longer and swap a folder
 * for a link to the person's files.
 */
async function removeTree(folder: string): Promise<void> {
  if (await succeeds('/bin/rm', ['-rf', folder])) return
  // Commands leave folders that nobody may write. What even then stays is for the system to clear away.
  await succeeds('/bin/chmod', ['-R', 'u+rwx', folder])
  await succeeds('/bin/rm', ['-rf', folder])
}

const succeeds = (file: string, args: string[]): Promise<boolean> =>
  new Promise(resolve => execFile(file, args, error => resolve(error === null)))
