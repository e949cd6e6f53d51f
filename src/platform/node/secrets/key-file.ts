/*
 * Stores the sealing key as raw bytes in one file. Reading answers null only when the file does
 * not exist, and throws for one that is damaged or open to others, because a null makes sealing
 * create a new key. Keeping does not say whose key ended up in the file, so a caller has to read
 * again afterwards.
 */
import { randomUUID } from 'node:crypto'
import { link, mkdir, open, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { syncDirectory } from '../../../node/replace-file.ts'
import { fault } from '../../fault.ts'
import { type KeyStore, wholeKey } from './sealing.ts'

/** The key in a file that only its owner may read. */
export function keyFile(path: string): KeyStore {
  return {
    async read() {
      const file = await open(path, 'r').catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return null
        throw error
      })
      if (!file) return null
      try {
        // One permission bit for group or others is enough to refuse: 0o640 & 0o077 leaves 0o040,
        // while 0o600 leaves 0.
        if ((await file.stat()).mode & 0o077) throw fault('FAILED', `Others may read the key file ${path}.`)
        return wholeKey(await file.readFile())
      } finally {
        await file.close()
      }
    },
    async keep(key) {
      const folder = dirname(path)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      // Written to a temporary file and hard-linked: the key file appears whole, and never replaces another.
      const aside = `${path}.${randomUUID()}`
      try {
        const file = await open(aside, 'wx', 0o600)
        try {
          await file.writeFile(key)
          // Flushed before the link exists, so that a crash cannot leave the final name on missing
          // content.
          await file.sync()
        } finally {
          await file.close()
        }
        await link(aside, path).catch((error: NodeJS.ErrnoException) => {
          if (error.code !== 'EEXIST') throw error
        })
      } finally {
        await rm(aside, { force: true })
      }
      await syncDirectory(folder)
    },
  }
}
