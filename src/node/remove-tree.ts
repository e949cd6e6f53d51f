import { execFile } from 'node:child_process'

/**
 * Removes a folder in which others may still be at work, and tells whether it is gone. Uses `rm`, not `fs.rm`, which
 * walks by paths: whoever swaps a folder in there for a link would have it delete the person's own files.
 */
export async function removeTree(folder: string): Promise<boolean> {
  if (await succeeds('/bin/rm', ['-rf', '--', folder])) return true
  // Commands leave folders that nobody may write. Those that can be looked into are opened together: to start a program for
  // each of thousands takes a minute. The others must be open before `find` comes to what they hold.
  await succeeds('/usr/bin/find', [
    ...[folder, '-type', 'd', '!', '-perm', '-700'],
    ...['(', '-perm', '-500', '-exec', '/bin/sh', '-c', OPEN_ALL, 'sh', '{}', '+'],
    ...['-o', '-exec', '/bin/sh', '-c', OPEN_ALL, 'sh', '{}', ';', ')'],
  ])
  return succeeds('/bin/rm', ['-rf', '--', folder])
}

/** The slash keeps files as they are, should a link to one have taken the place of a folder meanwhile. */
const OPEN_ALL = 'for folder; do shift; set -- "$@" "$folder/"; done; exec /bin/chmod u+rwx -- "$@"'

const succeeds = (file: string, args: string[]): Promise<boolean> =>
  new Promise(resolve => execFile(file, args, error => resolve(error === null)))
