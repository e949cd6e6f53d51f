import { accessSync, constants } from 'node:fs'
import { bubblewrap, bubblewrapStarts } from './linux/bubblewrap.ts'
import { BWRAP } from './linux/masks.ts'
import { profileFile } from './macos/profile.ts'
import type { Confinement } from './policy.ts'

const SANDBOX_EXEC = '/usr/bin/sandbox-exec'

export class SandboxUnavailableError extends Error {
  override readonly name = 'SandboxUnavailableError'
  readonly detail: string

  constructor(detail = whyUnavailable()) {
    super(`sandbox unavailable: ${detail}`)
    this.detail = detail
  }
}

function whyUnavailable(): string {
  if (process.platform === 'darwin') return `${SANDBOX_EXEC} is missing or not executable`
  if (process.platform === 'linux') return `${BWRAP} is missing or cannot start`
  return `confinement is implemented for macOS only; this host is ${process.platform}`
}

/** This machine's sandbox; no setting can change it. Null where there is none, and then no command runs. */
export async function confinement(): Promise<Confinement | null> {
  if (process.platform === 'darwin') return sandboxAvailable() ? seatbelt : null
  if (process.platform === 'linux') return (await bubblewrapStarts()) ? bubblewrap : null
  return null
}

function sandboxAvailable(): boolean {
  try {
    accessSync(SANDBOX_EXEC, constants.X_OK)
    return true
  } catch {
    return false
  }
}

const seatbelt: Confinement = async (policy, shell) => ({
  file: SANDBOX_EXEC,
  args: ['-f', profileFile(policy.tmpDir), ...shell],
})
