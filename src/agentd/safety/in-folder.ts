/**
 * Does something to the names in a folder, without giving way to other work. A command that still runs can put a link
 * in a folder's place between any two looks at a path. The folder we stand in cannot be exchanged, and it tells where
 * it really lies: `work` gets that path, and judges it before it touches anything.
 */
export function inFolder<T>(path: string, work: (realPath: string) => T): T {
  process.chdir(path)
  try {
    return work(process.cwd())
  } finally {
    // Not back to where we came from, which may be gone.
    process.chdir('/')
  }
}
