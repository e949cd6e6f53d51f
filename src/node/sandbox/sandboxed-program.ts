import { writeFile } from 'node:fs/promises'
import { confinement } from './confinement.ts'
import { environmentOf } from './environment.ts'
import { copyGitSettings } from './git-settings.ts'
import { compileSbpl, profileFile } from './macos/profile.ts'
import type { ProfileInput } from './policy.ts'

/** What to start in place of a program so that it runs confined. */
export interface SandboxedProgram {
  file: string
  args: string[]
  cwd: string
  env: Record<string, string>
  /** What the started program reads on its descriptors from 3 on. */
  inputs?: Buffer[]
}

/** Puts into the scratch folder what the program needs there. Fails where the machine has no sandbox. */
export async function sandboxedProgram(
  policy: ProfileInput,
  command: readonly string[],
  signal?: AbortSignal,
): Promise<SandboxedProgram> {
  const confine = await confinement()
  const [program, gitSettings] = await Promise.all([
    confine(policy, command, signal),
    copyGitSettings(policy),
    writeFile(profileFile(policy.tmpDir), compileSbpl(policy), { mode: 0o600 }),
  ])
  return {
    ...program,
    cwd: policy.cwd,
    env: { ...environmentOf(policy), GIT_CONFIG_GLOBAL: gitSettings },
  }
}
