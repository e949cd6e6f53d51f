/**
 * Runs `work` synchronously with the folder as the process's working directory, so that it can use bare file names. A
 * command that still runs can swap a folder for a link between checking a path and using it; the working directory
 * cannot be swapped. `work` gets the folder's real path and must check it before it touches anything.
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
