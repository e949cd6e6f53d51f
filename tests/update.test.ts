/*
 * Plays a whole update with two copies of the built program. The newer one is published into a
 * local feed, signed with a key made for this run, and the older one is started with the matching
 * public key. The test then checks, downloads and installs through the app's own procedures, and
 * finally asks the restarted program for its version.
 */
import { execFileSync } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import {
  cpSync,
  createReadStream,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startOrvo, successorIn } from './harness/orvo.ts'
import { call } from './harness/procedures.ts'
import { completeFirstRun } from './harness/ready-orvo.ts'

const REPOSITORY = join(import.meta.dirname, '..')

/** A copy of what was built, under another version. */
function copyOrvo(folder: string, version: string): void {
  cpSync(join(REPOSITORY, 'dist'), join(folder, 'dist'), { recursive: true })
  // Linked, not copied: the modules are large and the same for both versions.
  symlinkSync(join(REPOSITORY, 'node_modules'), join(folder, 'node_modules'))
  const about = readFileSync(join(REPOSITORY, 'package.json'), 'utf8')
  const entry = join(folder, 'dist/main/index.js')
  // Includes the quotes, so just whole string literals with the version are replaced.
  const built = JSON.stringify(JSON.parse(about).version)
  writeFileSync(entry, readFileSync(entry, 'utf8').replaceAll(built, JSON.stringify(version)))
  writeFileSync(
    join(folder, 'package.json'),
    JSON.stringify({ version, type: 'module', main: 'dist/main/index.js' }),
  )
}

test('Orvo finds a new version of itself and restarts into it', async () => {
  const home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }))
  const program = join(home, 'orvo')
  copyOrvo(program, '1.0.0')
  copyOrvo(join(home, 'next'), '1.0.1')

  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  writeFileSync(join(home, 'key.pem'), privateKey.export({ type: 'pkcs8', format: 'pem' }))
  mkdirSync(join(home, 'feed'))
  const publish = join(REPOSITORY, 'scripts/publish-update.mjs')
  execFileSync(process.execPath, [publish, 'next', 'feed', 'key.pem'], { cwd: home })
  // Port 0 lets the system pick a free one, which is read back for the feed URL below.
  const feed = createServer(({ url }, response) => createReadStream(join(home, `feed${url}`)).pipe(response))
  await once(feed.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void feed.close())

  const env = {
    ORVO_UPDATE_KEY: publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
    ORVO_UPDATE_FEED_URL: `http://127.0.0.1:${(feed.address() as AddressInfo).port}`,
    ORVO_UPDATE_TARGET: program,
  }
  completeFirstRun(join(home, 'data'))
  const { page, exited, end } = await startOrvo({ home, program, env })
  onTestFinished(end)
  const answer = (json: object) => [{ data: { json } }, { kind: 'complete' }]
  expect(await call(page, 'query', 'system.info')).toMatchObject(answer({ version: '1.0.0' }))
  // The wait begins before the check, so a brief announcement is not missed. A timeout of 0 means
  // no limit of its own.
  const announced = page.getByText('Version 1.0.1 is ready to install.').waitFor({ timeout: 0 })
  await call(page, 'mutation', 'updates.check')
  await announced
  const downloaded = answer({ phase: 'downloaded', version: '1.0.1' })
  await expect.poll(() => call(page, 'query', 'updates.state')).toMatchObject(downloaded)
  await call(page, 'mutation', 'updates.installNow')
  expect(await exited).toBe(0)

  // The old process has exited by now, so the new one is found through the home folder they share.
  const successor = await successorIn(home)
  onTestFinished(successor.end)
  expect(await call(successor.page, 'query', 'system.info')).toMatchObject(answer({ version: '1.0.1' }))
})
