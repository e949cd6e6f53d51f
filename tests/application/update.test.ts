/*
 * Takes an application from version 1.0.0 to 1.0.1 through its own update path. Two copies of the
 * build differ in their version; the newer one is published into a folder that a local server
 * offers as the feed. The running copy is told of feed, key and target through its environment,
 * finds the update, downloads it and installs it. The old process has to end before its successor
 * is looked for in the same home.
 */
import { execFileSync } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { createReadStream, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { serveWeb } from '../../src/platform/chromium/web.fixture.ts'
import { copyBuild, REPOSITORY } from '../harness/built-files.ts'
import { startOrvo, successorIn } from '../harness/orvo.ts'
import { call } from '../harness/procedures.ts'
import { completeFirstRun } from '../harness/ready-orvo.ts'
import { tempFolder } from '../harness/temp-folder.ts'

test('Orvo finds a new version of itself and restarts into it', async () => {
  const home = tempFolder()
  const program = join(home, 'orvo')
  copyBuild(program, '1.0.0')
  copyBuild(join(home, 'next'), '1.0.1')

  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  // The private half goes only to the publishing script. The application gets the public half, as
  // base64 of its DER form.
  writeFileSync(join(home, 'key.pem'), privateKey.export({ type: 'pkcs8', format: 'pem' }))
  mkdirSync(join(home, 'feed'))
  const publish = join(REPOSITORY, 'scripts/publish-update.mjs')
  // The three names are relative, so they depend on the working folder being home.
  execFileSync(process.execPath, [publish, 'next', 'feed', 'key.pem'], { cwd: home })
  // The path in a request begins with a slash, so "/a" is read from "feed/a" under home.
  const feed = await serveWeb(({ url }, response) =>
    createReadStream(join(home, `feed${url}`)).pipe(response),
  )

  const env = {
    ORVO_UPDATE_KEY: publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
    ORVO_UPDATE_FEED_URL: feed,
    ORVO_UPDATE_TARGET: program,
  }
  completeFirstRun(join(home, 'data'))
  const { page, exited, end } = await startOrvo({ home, program, env })
  onTestFinished(end)
  // The form in which a finished call comes back: one piece of data, then the mark of completion.
  const answer = (json: object) => [{ data: { json } }, { kind: 'complete' }]
  expect(await call(page, 'query', 'system.info')).toMatchObject(answer({ version: '1.0.0' }))
  // The wait begins before the check, so that a notice shown only briefly is not missed. A timeout
  // of 0 means no limit.
  const announced = page.getByText('Version 1.0.1 is ready to install.').waitFor({ timeout: 0 })
  await call(page, 'mutation', 'updates.check')
  await announced
  const downloaded = answer({ phase: 'downloaded', version: '1.0.1' })
  await expect.poll(() => call(page, 'query', 'updates.state')).toMatchObject(downloaded)
  await call(page, 'mutation', 'updates.installNow')
  expect(await exited).toBe(0)

  const successor = await successorIn(home)
  onTestFinished(successor.end)
  expect(await call(successor.page, 'query', 'system.info')).toMatchObject(answer({ version: '1.0.1' }))
})
