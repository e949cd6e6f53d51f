/**
 * What covers a `.env` file must not get into a backup: unpacked over the project, it would take the place of the real
 * file, which may be the only one there is. So it is a socket. Most programs leave those out, or fail at them. `cp -a`
 * and `rsync -a` would make another one: the filter of system calls keeps the first from that, and these options the
 * second.
 */
import { chmodSync, renameSync } from 'node:fs'
import { createServer } from 'node:net'
import { inFolder } from '../../path-guard/in-folder.ts'

/** For /etc/popt, where `rsync` looks up what its options stand for. */
export const RSYNC_WITHOUT_SOCKETS = `rsync alias -a -a --no-D
rsync alias --archive --archive --no-D
rsync alias -D --no-D
rsync alias --specials --no-specials
`

/** Makes a socket that no program serves. Nobody can open one, whatever its mode. */
export function makeStaleSocket(folder: string, name: string, mode: number): void {
  // By a bare name: the address of a socket has room for 107 bytes, and the path of the folder may be longer.
  inFolder(folder, () => {
    // Where it fails, there is nothing to rename.
    const server = createServer().on('error', () => {})
    server.listen('served')
    try {
      // Closing the server removes what has the name that it was given.
      renameSync('served', name)
      chmodSync(name, mode)
    } finally {
      server.close()
    }
  })
}
