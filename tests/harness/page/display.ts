import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'
import type { Locator } from 'playwright-core'
import { expect } from 'vitest'
import { untilStill } from './interface.ts'

/** A virtual screen, with a keyboard and a pointer whose events reach a window as a person's do. */
export interface Display {
  readonly env: Record<string, string>
  /** Moves the pointer to the middle of an element, once that can take a click, and clicks. */
  click(target: Locator): Promise<void>
  /** Types into whatever has the keyboard. */
  type(text: string): Promise<void>
  /** Takes X's names of keys, such as "Return" or "ctrl+a". */
  press(keys: string): Promise<void>
  /** The title of the window that has the keyboard. */
  activeTitle(): Promise<string>
  /** The height of that window, without its title bar. */
  activeHeight(): Promise<number>
  end(): void
}

/** Starts a display with a window manager, for the few tests that need a true window. Linux only. */
export async function startDisplay(): Promise<Display> {
  const { env, xdotool, end } = await startScreen()
  // The window manager runs its startup command once it manages windows.
  const manager = spawn('openbox', ['--startup', 'echo'], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  await once(manager, 'spawn')
  await once(manager.stdout, 'data')

  return {
    env,
    async click(target) {
      await target.waitFor()
      // The element may still move, be disabled or lie under another: aim until it feels the pointer.
      const isAimedAt = async () => {
        await untilStill(target.page())
        await target.scrollIntoViewIfNeeded()
        await xdotool('mousemove', ...(await placeOnScreen(target)))
        await untilStill(target.page())
        return target.evaluate(element => element.matches(':hover:not(:disabled, [aria-disabled=true])'))
      }
      const message = `The pointer does not reach ${target}.`
      await expect.poll(isAimedAt, { message }).toBe(true)
      await xdotool('click', 1)
    },
    type: async text => void (await xdotool('type', '--', text)),
    press: async keys => void (await xdotool('key', keys)),
    activeTitle: () => xdotool('getactivewindow', 'getwindowname'),
    async activeHeight() {
      const geometry = await xdotool('getactivewindow', 'getwindowgeometry', '--shell')
      return Number(/^HEIGHT=(\d+)$/m.exec(geometry)?.[1])
    },
    end() {
      manager.kill()
      end()
    },
  }
}

/** Here no application can raise a window, bring back one that it has minimised, or learn where one is. */
export interface WaylandDesktop extends Pick<Display, 'env' | 'press' | 'end'> {
  /** In the middle of the screen, which any large window covers. */
  click(): Promise<void>
}

export async function startWaylandDesktop(): Promise<WaylandDesktop> {
  const { env, xdotool, end } = await startScreen()
  const folder = mkdtempSync(join(tmpdir(), 'orvo-wayland-'))
  const socket = join(folder, 'wayland')
  const desktop = spawn(
    'weston',
    // It gets the keys that are pressed while the pointer is on it, so it has to fill the screen.
    [
      '--backend=x11-backend.so',
      '--width=1600',
      '--height=1200',
      '--no-config',
      '--idle-time=0',
      `--socket=${socket}`,
    ],
    { env: { ...process.env, ...env, XDG_RUNTIME_DIR: folder }, stdio: 'ignore' },
  )
  await once(desktop, 'spawn')
  await expect.poll(() => existsSync(socket)).toBe(true)

  return {
    env: { XDG_SESSION_TYPE: 'wayland', XDG_RUNTIME_DIR: folder, WAYLAND_DISPLAY: socket, DISPLAY: '' },
    // Weston may have missed where the pointer began and take it for the corner, where a click starts a terminal. It
    // adds up the moves, so that one through the corner puts this right.
    click: async () => void (await xdotool('mousemove', 0, 0, 'mousemove', 800, 600, 'click', 1)),
    press: async keys => void (await xdotool('key', keys)),
    end() {
      desktop.kill()
      end()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

/** A virtual screen without anything on it, where windows stay wherever they are put. */
export async function startScreen() {
  // Without `-r`, a key that a busy machine is late to release would repeat.
  const options = ['-r', '-displayfd', '3', '-screen', '0', '1600x1200x24', '-nolisten', 'tcp', '-noreset']
  const server = spawn('Xvfb', options, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  await once(server, 'spawn')
  // The server writes the number it chose once it can be used.
  const [number] = await once(server.stdio[3] as Readable, 'data')
  const env = { DISPLAY: `:${String(number).trim()}` }
  return {
    env,
    async xdotool(...args: (string | number)[]): Promise<string> {
      const onScreen = { env: { ...process.env, ...env } }
      const { stdout } = await promisify(execFile)('xdotool', args.map(String), onScreen)
      return stdout.trim()
    },
    end: () => void server.kill(),
  }
}

async function placeOnScreen(target: Locator): Promise<[x: number, y: number]> {
  const box = await target.boundingBox()
  if (!box) throw new Error(`${target} has gone.`)
  // Where the page is smaller than its window, the border is as wide below as at the sides, and the rest is above.
  const { left, top } = await target.page().evaluate<{ left: number; top: number }>(`(() => {
    const frame = (outerWidth - innerWidth) / 2
    return { left: screenX + frame, top: screenY + outerHeight - innerHeight - frame }
  })()`)
  return [Math.round(left + box.x + box.width / 2), Math.round(top + box.y + box.height / 2)]
}
