/*
 * Builds an update feed for tests: a local HTTP server that answers from a map of names, a new
 * signing key, and tiny applications packed as archives. Offering a version packs it, serves the
 * archive and publishes a signed description of it. The map is looked up at each request, so a
 * test can replace any answer while the server runs.
 */
import { execFileSync } from 'node:child_process'
import { generateKeyPairSync, hash, sign } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export const SYSTEM = `${process.platform}-${process.arch}`
export const OFFER = `latest-${SYSTEM}.json`

/** An application that writes its version into the file named by STARTED, and ends. */
export function writeApplication(folder: string, version: string, more = {}): void {
  mkdirSync(folder, { recursive: true })
  // Fields in `more` come last and can override `version` or `main`, while the script below still
  // writes the version it was given.
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ version, main: 'main.js', ...more }))
  writeFileSync(join(folder, 'main.js'), `require('fs').writeFileSync(process.env.STARTED, '${version}')`)
}

/** A feed on this machine. Whatever it serves can be made what a broken or hostile one would. */
export async function testFeed() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-feed-'))
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const served = new Map<string, string | Uint8Array | ((response: ServerResponse) => void)>()
  const asked: string[] = []
  const server = createServer(({ url = '' }, response) => {
    const name = url.slice(1)
    // Noted before the lookup, so names that get a 404 are listed too.
    asked.push(name)
    const file = served.get(name)
    // A function has the response to itself and may leave it unfinished.
    if (typeof file === 'function') file(response)
    else response.writeHead(file === undefined ? 404 : 200).end(file)
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server, 'listening')

  function publish(offer: unknown): void {
    // Turned into bytes once, because the signature holds for exactly the bytes that are served.
    const text = Buffer.from(JSON.stringify(offer))
    served.set(OFFER, text)
    // The algorithm is null because Ed25519 brings its own hashing.
    served.set(`${OFFER}.sig`, sign(null, text, privateKey))
  }

  return {
    folder,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    key: publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
    served,
    asked,
    publish,
    /** Offers an application of this version, or whatever else the archive holds. */
    offer(version: string, archive = pack(join(folder, 'made'), version)) {
      // Size and digest come from the archive as passed, so they also fit one that holds something
      // else.
      const file = {
        url: `orvo-${version}-${SYSTEM}.tar.gz`,
        size: archive.length,
        sha512: hash('sha512', archive, 'base64'),
      }
      served.set(file.url, archive)
      publish({ version, files: [file] })
      return file
    },
    close() {
      // close() alone would wait for connections that a handler left hanging.
      server.closeAllConnections()
      server.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

export function pack(folder: string, version: string, more = {}): Buffer {
  writeApplication(folder, version, more)
  // Packed from inside the folder, so that package.json lies at the top of the archive.
  return execFileSync('tar', ['-cz', '-C', folder, '.'])
}
