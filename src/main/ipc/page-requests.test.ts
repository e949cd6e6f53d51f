/*
 * Runs the page requests through the whole installation on a platform in memory. The steps build
 * on each other: the page's list of dropped files is empty at first, then filled, and the calls
 * recorded by the spy and the platform show what got past the checks.
 */
import { expect, test, vi } from 'vitest'
import { fakePlatform } from '../../platform/fake.ts'
import { installIpc } from './install-ipc.ts'
import { createCollaboratorsStub } from './stubs/collaborators.fixture.ts'

const conversationId = '0197f2a0-0000-7000-8000-000000000000'

test('dropped files and copied text are taken from the interface only, and checked', async () => {
  const platform = fakePlatform()
  const page = platform.profiles.app.newPage()
  const stubs = createCollaboratorsStub()
  const { services } = stubs
  const importFiles = vi.spyOn(services.artifacts, 'importDroppedFiles')
  const detach = installIpc(
    platform,
    ({ frame }) => (frame ? { ok: true, frameUrl: frame.url } : { ok: false, reason: 'no-frame' }),
    stubs,
  )
  const frame = { url: 'app://app/', top: true }
  const ask = (channel: string, payload: unknown) => platform.messages.ask(channel, { page, frame }, payload)
  const drop = (...paths: string[]) => ask('attachments:import-dropped-files', { conversationId, paths })

  // Both paths are well formed, so this refusal comes from the page's own record of drops, not
  // from the schema.
  await expect(drop('/a', '/b')).rejects.toThrow('not dropped here')
  page.files.push('/a', '/b')
  expect(await drop('/a', '/b')).toEqual([])
  expect(importFiles.mock.calls).toEqual([[{ conversationId, paths: ['/a', '/b'] }]])
  // 'b' was not dropped either, but the schema runs first, so its sentence is the one seen. It
  // stands without a field name because it comes from a custom check.
  await expect(drop('/a', 'b')).rejects.toThrow(/^Dropped file paths must be absolute\.$/)
  await expect(drop(...Array(33).fill('/a'))).rejects.toThrow('paths: ')
  importFiles.mockRejectedValueOnce(new Error('a is not a regular file.'))
  await expect(drop('/a')).rejects.toThrow('a is not a regular file.')

  await ask('clipboard:write-text', { text: 'x' })
  await expect(ask('clipboard:write-text', { text: 5 })).rejects.toThrow('text: ')
  const stranger = platform.messages.ask('clipboard:write-text', { page, frame: null }, { text: 'y' })
  await expect(stranger).rejects.toThrow('rejected')
  // Just one write: neither the number nor the text from a sender without a frame got as far as
  // the clipboard.
  expect(platform.calls).toEqual([['clipboard.writeText', 'x']])

  detach()
  await expect(drop('/a')).rejects.toThrow('Nothing answers')
})
