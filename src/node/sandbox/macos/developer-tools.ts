/**
 * On a Mac `/usr/bin/git`, `python3`, `make` and `clang` are launchers, which look for the real programs anew at each
 * call: that takes seconds, and fails in the sandbox. So commands find the real ones first.
 */
import { execFile } from 'node:child_process'

let found: string | undefined

/**
 * Where the developer tools lie, if this is a Mac that has them. Only success is cached, since the person can install
 * them while we run.
 */
export async function developerFolder(): Promise<string | undefined> {
  if (process.platform !== 'darwin') return undefined
  found ??= await new Promise<string | undefined>(resolve => {
    execFile('/usr/bin/xcode-select', ['-p'], (error, stdout) => resolve(error ? undefined : stdout.trim()))
  })
  return found
}

/** The tools of Xcode load libraries from all over the application. */
export const readableWith = (developer: string): string => applicationOf(developer) ?? developer

const applicationOf = (developer: string): string | undefined =>
  /^(.*\.app)\/Contents\/Developer$/.exec(developer)?.[1]

export function developerEnvironment(developer: string, path: string): Record<string, string> {
  const isXcode = applicationOf(developer) !== undefined
  const programs = [
    `${developer}/usr/bin`,
    ...(isXcode ? [`${developer}/Toolchains/XcodeDefault.xctoolchain/usr/bin`] : []),
  ]
  const platform = isXcode ? '/Platforms/MacOSX.platform/Developer' : ''
  return {
    PATH: [...programs, path].join(':'),
    DEVELOPER_DIR: developer,
    SDKROOT: `${developer}${platform}/SDKs/MacOSX.sdk`,
  }
}
