import { execFile } from 'node:child_process'

/**
 * Removes a folder in which others may still be at work, and tells whether it is gone. Uses `rm`, not `fs.rm`, which
 * walks by paths: whoever swaps a folder in there for a link would have it delete the person's own files.
 */
export async function removeTree(folder: string): Promise<boolean> {
  if (await succeeds('/bin/rm', ['-rf', '--', folder])) return true
  // Commands leave folders that nobody may write. The slash keeps files as they are, should a link to one have taken the
  // place of a folder meanwhile.
  const shut = ['-type', 'd', '!', '-perm', '-700']
  await succeeds('/usr/bin/find', [folder, ...shut, '-exec', '/bin/chmod', 'u+rwx', '{}/', ';'])
  return succeeds('/bin/rm', ['-rf', '--', folder])
}

const succeeds = (file: string, args: string[]): Promise<boolean> =>
  new Promise(resolve => execFile(file, args, error => resolve(error === null)))
