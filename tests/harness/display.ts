import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { installMissing } from '../../scripts/set-up.mjs'

export interface Display {
  readonly env: Record<string, string>
  end(): void
}

/** A display with a window manager, for the few tests that need a true window. Linux only. */
export async function startDisplay(): Promise<Display> {
  installMissing({ Xvfb: 'xvfb', openbox: 'openbox' })
  const options = ['-displayfd', '3', '-screen', '0', '1600x1200x24', '-nolisten', 'tcp']
  const server = spawn('Xvfb', options, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  // The server writes the number it chose once it can be used.
  const [number] = await once(server.stdio[3] as Readable, 'data')
  const env = { DISPLAY: `:${String(number).trim()}` }
  const manager = spawn('openbox', { env: { ...process.env, ...env }, stdio: 'ignore' })
  return {
    env,
    end() {
      manager.kill()
      server.kill()
    },
  }
}
