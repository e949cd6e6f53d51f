/*
 * Runs the handler that answers `app:` requests against a temporary folder on disk, without a
 * window. The setup hook lays out the files and registers the handler with a fake `serve`, which
 * keeps it in `request`. The tests then call `request` directly and compare status, body and
 * headers, so they depend on that hook having finished. The last table needs no folder: it checks
 * how the entry address and its origin are chosen.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Scheme } from '../../platform/contract.ts'
import { registerAppSchemeHandler } from './app-scheme.ts'
import { rendererEntryUrl, rendererOrigin } from './renderer-address.ts'

let folder: string
let request: Parameters<Scheme['serve']>[0]
beforeAll(async () => {
  vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  folder = mkdtempSync(join(tmpdir(), 'orvo-scheme-'))
  const root = join(folder, 'renderer')
  // A folder with a script's name passes the extension check, so only the test for a regular file
  // can turn it into a 404.
  mkdirSync(join(root, 'assets', 'folder.js'), { recursive: true })
  writeFileSync(join(root, 'index.html'), 'index')
  writeFileSync(join(root, 'assets', 'Logo.PNG'), 'logo')
  writeFileSync(join(root, 'notes.exe'), '')
  writeFileSync(join(folder, 'outside.txt'), 'secret')
  // The link's own path lies inside the root and its extension is allowed; only resolving it shows
  // that it leads out.
  symlinkSync(join(folder, 'outside.txt'), join(root, 'link.txt'))
  const serve: Scheme['serve'] = handler => {
    request = handler
    return () => {}
  }
  // `serve` is called only after the root's real path has been looked up, so without this wait
  // `request` could still be unset.
  await registerAppSchemeHandler({ serve }, root)
})
afterAll(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

// `/assets/gone` has no extension, yet paths under `/assets/` never count as routes, hence 403 and
// not the index. In `..%2foutside.txt` the URL parser leaves `%2f` alone, so the traversal is seen
// only after decoding.
test.each([
  ['app://app/', 200, 'index', 'no-store'],
  ['app://app/index.html', 200, 'index', 'no-store'],
  ['app://app/conversation/123', 200, 'index', 'no-store'],
  ['app://app/assets/Logo.PNG', 200, 'logo', 'public, max-age=31536000, immutable'],
  ['app://app/assets/gone.js', 404, '', 'no-store'],
  ['app://app/assets/folder.js', 404, '', 'no-store'],
  ['app://app/assets/gone', 403, '', 'no-store'],
  ['app://app/notes.exe', 403, '', 'no-store'],
  ['app://app/link.txt', 403, '', 'no-store'],
  ['app://app/..%2foutside.txt', 403, '', 'no-store'],
  ['app://app/x%00.js', 403, '', 'no-store'],
  ['app://app//etc/hosts.txt', 403, '', 'no-store'],
  ['app://app/c:/x.js', 403, '', 'no-store'],
  ['app://app/%zz', 403, '', 'no-store'],
  ['app://other/', 404, '', 'no-store'],
  ['no address', 400, '', 'no-store'],
])('GET %s answers %i', async (url, status, text, caching) => {
  const { status: found, headers, body } = await request({ method: 'GET', url })
  expect([found, Buffer.from(body).toString(), headers['cache-control']]).toEqual([status, text, caching])
  // The closing `; ` matters: it fails if anything follows `'self'` in that directive, as
  // `'unsafe-inline'` does in the development policy.
  if (status === 200) expect(headers['content-security-policy']).toContain("script-src 'self'; ")
})

test('only reading is served', async () => {
  expect((await request({ method: 'POST', url: 'app://app/' })).status).toBe(405)
  expect((await request({ method: 'HEAD', url: 'app://app/' })).status).toBe(200)
})

// A `data:` address has an opaque origin, which parses as `null`, so the app's own origin is given
// in its place.
test.each([
  [true, 'http://localhost:5173/', 'app://app/', 'app://app'],
  [false, 'http://localhost:5173/x', 'http://localhost:5173/x', 'http://localhost:5173'],
  [false, '', 'app://app/', 'app://app'],
  [false, 'data:text/html,x', 'data:text/html,x', 'app://app'],
])('packaged %s with the server "%s" loads %s', (packaged, server, entry, origin) => {
  const env = { ORVO_RENDERER_URL: server }
  expect([rendererEntryUrl(packaged, env), rendererOrigin(packaged, env)]).toEqual([entry, origin])
})
