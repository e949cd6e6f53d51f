/*
 * Tests how engines start and end, with real processes: the error for each obstacle, the
 * environment that an engine is given, and what is left after `endAll`. Most cases run without
 * windows, by way of `hidden`.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { findEngine } from './engine.ts'
import { engineOf, openWindow, startWeb } from './web.fixture.ts'

const hidden = { ORVO_E2E_WINDOW_MODE: 'hidden' }

test('what keeps the window from opening is told in a sentence of its own', async () => {
  const without = (env: Record<string, string>) => openWindow(startWeb({ env }), {})
  const { PATH = '', HOME = '' } = process.env
  await expect(without({ HOME, PATH: '/nowhere', ...hidden })).rejects.toMatchObject({
    code: 'NO_ENGINE',
    message: 'No Chromium or Chrome was found. Install one, or name it in ORVO_BROWSER.',
  })
  // A browser on PATH does not help here, because a path in ORVO_BROWSER rules out the search.
  await expect(without({ HOME, PATH, ORVO_BROWSER: '/nowhere/chromium', ...hidden })).rejects.toMatchObject({
    code: 'NO_ENGINE',
  })
  // This program can be executed, so it is accepted as an engine, but it exits at once with code
  // 1, which the message repeats.
  await expect(without({ HOME, PATH, ORVO_BROWSER: '/bin/false', ...hidden })).rejects.toMatchObject({
    code: 'FAILED',
    message: 'The web engine did not start (code 1).',
  })
  if (process.platform === 'linux') {
    // Without `hidden` a window is wanted, and this environment names no display.
    await expect(without({ HOME, PATH })).rejects.toMatchObject({
      code: 'NO_DISPLAY',
      message: 'There is no display to open a window on.',
    })
  }
  const first = startWeb()
  await openWindow(first, {})
  // The same data folder means the same profile, which the first engine still holds.
  const second = startWeb({ root: () => first.root })
  await expect(openWindow(second, {})).rejects.toMatchObject({
    code: 'PROFILE_BUSY',
    message: 'Another Orvo is running on this data folder.',
  })
})

test('the engine gets no key, and writes its dumps where it is told', async () => {
  const program = findEngine(process.env)
  const web = startWeb({
    dumps: () => true,
    env: {
      ...process.env,
      ...hidden,
      ANTHROPIC_API_KEY: 'sk-one',
      OPENAI_API_KEY: 'sk-two',
      // A getter, because the folder is known only once `startWeb` has returned. Reading it
      // earlier would fail, as `web` is not yet assigned.
      get ORVO_BROWSER() {
        return join(web.root, 'browser')
      },
    },
  })
  const seen = join(web.root, 'environment')
  // Stands in for the browser: it writes down its environment, then becomes the real program with
  // the same arguments.
  writeFileSync(join(web.root, 'browser'), `#!/bin/sh\nenv > '${seen}'\nexec '${program}' "$@"\n`)
  chmodSync(join(web.root, 'browser'), 0o700)
  await openWindow(web, {})
  const environment = readFileSync(seen, 'utf8')
  expect(environment).toContain(`BREAKPAD_DUMP_LOCATION=${join(web.root, 'Crashpad')}`)
  // Both made-up keys begin with this, so one check covers them.
  expect(environment).not.toContain('sk-')
})

test('after all engines have ended the window counts as closed, nothing runs, and another can open', async () => {
  // One spy for both callbacks: ending the engines on purpose must report neither closed windows
  // nor a wish to quit.
  const gone = vi.fn()
  const web = startWeb({ windowsGone: gone, quit: gone })
  const window = await openWindow(web, {})
  const task = await web.profiles.open('persist:task-one')
  // Looked up while the engines still run, to test the same processes after the end.
  const engines = ['orvo-app', 'task-one'].map(name => engineOf(join(web.root, 'Partitions', name)))
  await web.engines.endAll()
  expect(window.destroyed).toBe(true)
  expect(gone).not.toHaveBeenCalled()
  // Signal 0 sends nothing and only asks whether the process exists; ESRCH means that it does not.
  for (const engine of engines) expect(() => process.kill(engine, 0)).toThrow('ESRCH')
  await expect(task.fetch('https://example.com/', { maxBytes: 1, timeoutMs: 1 })).rejects.toMatchObject({
    code: 'CLOSED',
  })
  await openWindow(web, {})
})
