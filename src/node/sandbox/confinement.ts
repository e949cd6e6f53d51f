/*
 * Picks the way to confine commands on this platform, after checking that it can be used. A reason
 * for its absence becomes a thrown error; otherwise the caller gets a function that turns a policy
 * and a command into a program with arguments.
 */
import { accessSync, constants } from 'node:fs'
import { bubblewrap, whyNoBubblewrap } from './linux/bubblewrap.ts'
import { profileFile } from './macos/profile.ts'
import type { Confinement } from './policy.ts'

const SANDBOX_EXEC = '/usr/bin/sandbox-exec'

export class SandboxUnavailableError extends Error {
  override readonly name = 'SandboxUnavailableError'
  /**
   * The reason alone, without the prefix that the message carries.
   */
  readonly detail: string

  constructor(detail: string) {
    super(`sandbox unavailable: ${detail}`)
    this.detail = detail
  }
}

/** This machine's sandbox; no setting can change it. Where there is none this fails, and then no command runs. */
export async function confinement(): Promise<Confinement> {
  const why = await whyUnavailable()
  if (why !== undefined) throw new SandboxUnavailableError(why)
  // Other platforms have already been turned away, so what is not macOS here is Linux.
  return process.platform === 'darwin' ? seatbelt : bubblewrap
}

async function whyUnavailable(): Promise<string | undefined> {
  if (process.platform === 'linux') return whyNoBubblewrap()
  if (process.platform !== 'darwin')
    return `confinement is implemented for macOS only; this host is ${process.platform}`
  try {
    accessSync(SANDBOX_EXEC, constants.X_OK)
    return undefined
  } catch {
    return `${SANDBOX_EXEC} is missing or not executable`
  }
}

/**
 * The command follows the profile's path as separate arguments, so no shell parses it here.
 */
const seatbelt: Confinement = async (policy, command) => ({
  file: SANDBOX_EXEC,
  args: ['-f', profileFile(policy.tmpDir), ...command],
})
