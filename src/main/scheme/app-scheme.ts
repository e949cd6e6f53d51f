import { readFile, realpath } from 'node:fs/promises'
import { extname, join, resolve } from 'node:path'
import type { Scheme } from '../../platform/contract.ts'
import { BRAND } from '../../shared/brand.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import { DEV_CSP, PACKAGED_CSP } from './content-policy.ts'
import { APP_ORIGIN } from './renderer-address.ts'
import { type Refusal, resolveWithinRoot } from './resolve-within-root.ts'

type Handler = Parameters<Scheme['serve']>[0]
type Request = Parameters<Handler>[0]
type Response = Awaited<ReturnType<Handler>>

const log = createLogger('protocol')

/**
 * Serves the interface's files to the main window. A path that names no file but could be one of the page's own
 * routes gets the index document, so that a reload works anywhere in the interface.
 */
export async function registerAppSchemeHandler(
  scheme: Pick<Scheme, 'serve'>,
  rendererFolder: string,
): Promise<{ root: string; unregister: () => void }> {
  let root = resolve(rendererFolder)
  try {
    root = await realpath(root)
  } catch {
    // The interface is not built, as when a development server supplies it. Every request then gets a 404.
    log.warn(MAIN_EVENTS.protocolRegistered, { root, exists: false })
  }
  const unregister = scheme.serve(request => answer(root, request))
  log.info(MAIN_EVENTS.protocolRegistered, { scheme: BRAND.appScheme, root })
  return { root, unregister }
}

/** Gives the pages of a development server our policy in place of its own. */
export function enforceDevCsp(scheme: Pick<Scheme, 'rewriteHeaders'>, serverOrigin: string): void {
  if (serverOrigin === APP_ORIGIN) return // no such server runs: the built files carry their own policy
  scheme.rewriteHeaders(serverOrigin, headers => ({
    ...headers,
    'content-security-policy': DEV_CSP,
    'x-content-type-options': 'nosniff',
  }))
}

async function answer(root: string, { method, url }: Request): Promise<Response> {
  if (method !== 'GET' && method !== 'HEAD') return reject('bad-method', url, 405)
  if (!URL.canParse(url)) return reject('undecodable', url, 400)
  const { host, pathname } = new URL(url)
  if (host !== BRAND.appHost) return reject('bad-host', url, 404)

  const found = await resolveWithinRoot(root, pathname)
  if (found.ok) return serveFile(found.file, found.mime)
  const missing = found.reason === 'not-found' || found.reason === 'extension-not-allowed'
  if (missing && looksLikeRoute(pathname)) {
    return serveFile(join(root, 'index.html'), 'text/html; charset=utf-8')
  }
  return reject(found.reason, url, found.reason === 'not-found' ? 404 : 403)
}

function looksLikeRoute(path: string): boolean {
  return !path.startsWith('/assets/') && extname(path.slice(path.lastIndexOf('/') + 1)) === ''
}

async function serveFile(file: string, mime: string): Promise<Response> {
  let body: Uint8Array
  try {
    body = await readFile(file)
  } catch {
    return reject('not-found', file, 404)
  }
  log.debug(MAIN_EVENTS.protocolServed, { bytes: body.byteLength, mime })
  return { status: 200, headers: securityHeaders(mime), body }
}

function reject(reason: Refusal | 'bad-method' | 'bad-host', url: string, status: number): Response {
  log.warn(MAIN_EVENTS.protocolRejected, { reason, status, url })
  const headers = {
    'content-type': 'text/plain; charset=utf-8',
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
    'cache-control': 'no-store',
  }
  return { status, headers, body: new Uint8Array() }
}

function securityHeaders(mime: string): Record<string, string> {
  return {
    'content-type': mime,
    'content-security-policy': PACKAGED_CSP,
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
    'cross-origin-opener-policy': 'same-origin',
    'cross-origin-resource-policy': 'same-origin',
    'permissions-policy': 'geolocation=(), microphone=(self), camera=(), payment=(), usb=()',
    // Every other file has its content's hash in its name; a kept index would name files of an older build.
    'cache-control': mime.startsWith('text/html') ? 'no-store' : 'public, max-age=31536000, immutable',
  }
}
