/*
 * Plants secrets where the application takes them in, then searches the places where they might
 * come out. Keys arrive through the environment, a paste and a typed form, and a session through a
 * sign-in. At the end each is looked for in plain text in the process list, the answers the page
 * heard, the printed output and the files under the home.
 */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ProcedureType, ServerMessage } from '../../src/shared/ipc/procedure-messages.ts'
import { startOrvo } from '../harness/orvo.ts'
import { untilReady } from '../harness/page/interface.ts'
import { call } from '../harness/procedures.ts'
import { fails, startAccountService } from '../harness/provider/account-service.ts'
import { tempFolder } from '../harness/temp-folder.ts'

// They look like no key that the log would know and hide.
const KEYS = {
  provider: `provider/${randomUUID()}`,
  voice: `voice/${randomUUID()}`,
  pasted: `pasted/${randomUUID()}`,
  typed: `typed/${randomUUID()}`,
}

test('keys and sessions stay in their sealed files', async () => {
  const home = tempFolder()
  const service = await startAccountService()
  onTestFinished(service.end)
  const env = {
    ANTHROPIC_API_KEY: KEYS.provider,
    OPENAI_API_KEY: KEYS.voice,
    ORVO_ACCOUNT_ORIGIN: service.origin,
  }
  const orvo = await startOrvo({ home, env })
  onTestFinished(orvo.end)
  await untilReady(orvo.page)

  const heard: ServerMessage[] = []
  // Gives the unwrapped json of a data answer and otherwise the whole message, so that errors can
  // be matched too. The messages are also kept in heard for the search at the end.
  const ask = async (type: ProcedureType, path: string, json?: object) => {
    const messages = await call(orvo.page, type, path, json)
    heard.push(...messages)
    const [first] = messages
    return first?.kind === 'data' ? (first.data as { json: Record<string, unknown> }).json : first
  }
  expect(await ask('query', 'auth.byoKey.status')).toMatchObject({ state: 'ready', canRunTurns: true })
  expect(await ask('query', 'audio.status')).toMatchObject({ state: 'ready' })
  // The appended zero-width space is invisible. The key must be refused, and the search through
  // heard shows that the error does not repeat it.
  expect(await ask('mutation', 'auth.byoKey.set', { apiKey: `${KEYS.pasted}\u200b` })).toMatchObject({
    error: { message: 'That key contains a character that cannot be part of a key. Copy it again.' },
  })
  expect(await ask('mutation', 'auth.byoKey.set', { apiKey: KEYS.pasted })).toMatchObject({ ok: true })

  // The engine remembers forms unless it is told not to.
  await orvo.page.evaluate(`{
    document.body.insertAdjacentHTML('beforeend', '<form><input name=key></form>')
    document.querySelector('form').onsubmit = event => {
      event.preventDefault()
      event.target.remove()
    }
  }`)
  const field = orvo.page.locator('[name=key]')
  await field.pressSequentially(KEYS.typed)
  await field.press('Enter')

  const handle = await ask('mutation', 'account.requestSignIn', { email: 'person@example.org' })
  // The mail has to be opened before the poll, which then finds the sign-in approved.
  service.openMail()
  expect(await ask('mutation', 'account.pollSignIn', handle)).toMatchObject({ state: 'approved' })
  expect(await ask('query', 'account.status')).toMatchObject({ state: 'signed-in' })
  // Taken from the last request the service saw, so it has to be read right after a signed-in
  // request.
  const session = String(service.seen.at(-1)?.headers['x-api-key'])
  expect(session).toContain('session')
  // A service that is out of order may say back what it was sent.
  service.answerOnce('GET /api/account', fails(500, session))
  await ask('mutation', 'account.refresh')

  // The e adds each process's environment and ww keeps the lines uncut, so keys handed to children
  // would show. It must run before the quit, while they live.
  const running = execFileSync('ps', ['axeww', '-o', 'pid=', '-o', 'command='], {
    encoding: 'utf8',
    maxBuffer: 1e8,
  })
  const printed = orvo.printed()
  // The files are searched after the quit, so what is written on the way out counts too.
  await orvo.quit()
  for (const secret of [...Object.values(KEYS), session]) {
    // What a program was started with stays visible: the keys must have gone to none but the first.
    const holders = running.split('\n').filter(line => line.includes(secret))
    expect(holders.filter(line => Number.parseInt(line, 10) !== orvo.pid)).toEqual([])
    expect(JSON.stringify(heard)).not.toContain(secret)
    expect(printed).not.toContain(secret)
    const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
    // Guards against an empty search: with no files found, leaks would be [] and prove nothing.
    expect(files.length).toBeGreaterThan(10)
    const leaks = files
      .map(file => join(file.parentPath, file.name))
      .filter(path => readFileSync(path).includes(secret))
    expect(leaks).toEqual([])
  }
})
