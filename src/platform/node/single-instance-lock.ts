import { hash } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import { fault } from '../fault.ts'
import { log } from '../log.ts'
import { lockFile } from './file-lock.ts'

/** How a process was started. */
export interface Start {
  argv: string[]
  cwd: string
}

/** How long to wait for the lock's holder: it answers late while it boots, and never while it is suspended. */
const HAND_OVER_TIMEOUT_MS = 10_000

/**
 * Makes this process the only one for a data root and returns the function that releases the lock. If another
 * process holds it, forwards this launch's arguments there and returns null; fails when nobody takes them. The socket
 * beside the lock only carries the arguments: were it the lock, two processes that find a stale socket could both take
 * it over.
 */
export async function claimSingle(
  folder: string,
  root: string,
  start: Start,
  onStart: (start: Start) => void,
): Promise<(() => void) | null> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  // Short, because the system cuts a socket's path at some hundred characters.
  const name = hash('sha256', resolve(root)).slice(0, 16)
  const lock = join(folder, `${name}.lock`)
  const socket = join(folder, `${name}.sock`)

  const giveUpAt = Date.now() + HAND_OVER_TIMEOUT_MS
  while (Date.now() < giveUpAt) {
    const unlock = lockFile(lock)
    if (unlock) {
      const server = await listen(socket, onStart)
      return () => {
        server?.close()
        unlock()
      }
    }
    if (await handOver(socket, start, giveUpAt - Date.now())) return null
    // Try again: the holder may not be listening yet, may be exiting, or may itself only have probed the lock.
    await delay(20 + Math.random() * 30)
  }
  throw fault('FAILED', 'The process that holds the lock does not answer.')
}

async function listen(path: string, onStart: (start: Start) => void): Promise<Server | null> {
  rmSync(path, { force: true })
  const server = createServer({ allowHalfOpen: true }, connection => {
    let sent = ''
    connection.setEncoding('utf8')
    connection.on('data', piece => {
      sent += piece
    })
    connection.on('end', () => {
      try {
        onStart(JSON.parse(sent))
        connection.end('taken')
      } catch (error) {
        // The second process was killed in the middle of its message.
        log('warn', 'platform.start_unreadable', { error })
        connection.destroy()
      }
    })
    // The second process gave up and closed the connection.
    connection.on('error', () => connection.destroy())
  })
  const listening = new Promise<Server | null>(resolve => {
    server.once('listening', () => resolve(server))
    server.once('error', error => {
      // The lock still holds; only the arguments of later launches will not reach us.
      log('warn', 'platform.starts_not_heard', { error })
      resolve(null)
    })
  })
  server.listen(path).unref()
  return listening
}

/** Returns whether the holder took the start. */
async function handOver(path: string, start: Start, withinMs: number): Promise<boolean> {
  const connection = connect(path)
  const timer = setTimeout(() => connection.destroy(), withinMs)
  try {
    connection.end(JSON.stringify(start))
    return (await text(connection)) === 'taken'
  } catch {
    // Nobody listens on the socket; the caller tries the lock again.
    return false
  } finally {
    clearTimeout(timer)
  }
}
