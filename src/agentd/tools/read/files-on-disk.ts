import { execFile } from 'node:child_process'

/**
 * Leaves out the files that are only in the cloud. On a Mac they look like any other, but reading a single byte downloads
 * the whole file. Only the flag "dataless" tells them, which Node does not give: a file without blocks on the disk can
 * also be a small one that is stored compressed. Where `find` fails, nothing is left out.
 */
export async function filesOnDisk(paths: readonly string[]): Promise<readonly string[]> {
  if (process.platform !== 'darwin' || paths.length === 0) return paths
  const args = [...paths, '-flags', '+dataless', '-print0']
  const output = new Promise<string>(resolve => {
    // `find` has to open the folder that it is started in, and macOS may withhold the daemon's. When one of the files has
    // gone meanwhile it fails, but lists the others.
    execFile('/usr/bin/find', args, { cwd: '/' }, (_error, stdout) => resolve(stdout))
  })
  // Some failures to start a program are thrown.
  const inCloud = new Set((await output.catch(() => '')).split('\0'))
  return paths.filter(path => !inCloud.has(path))
}
