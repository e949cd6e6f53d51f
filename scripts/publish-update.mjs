// node scripts/publish-update.mjs APPLICATION FEED KEY
// Adds a packaged application to a feed: a folder of plain files, served below the address of its channel. It is
// what this system will be offered. docs/releasing.md tells where the key comes from.
import { execFileSync } from 'node:child_process'
import { hash, sign } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const [application, feed, key] = process.argv.slice(2)
const { version } = JSON.parse(readFileSync(join(application, 'package.json'), 'utf8'))
const system = `${process.platform}-${process.arch}`
const url = `orvo-${version}-${system}.tar.gz`
execFileSync('tar', ['-czf', join(feed, url), '-C', application, '.'])
const archive = readFileSync(join(feed, url))
const files = [{ url, size: archive.length, sha512: hash('sha512', archive, 'base64') }]
const offer = Buffer.from(JSON.stringify({ version, files }))
writeFileSync(join(feed, `latest-${system}.json`), offer)
writeFileSync(join(feed, `latest-${system}.json.sig`), sign(null, offer, readFileSync(key)))
