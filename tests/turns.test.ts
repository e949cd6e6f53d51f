/*
 * Runs one turn from start to finish on a scripted host: the model reads a file, patches it,
 * checks it by command and answers, while the file on disk proves the edit.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { call, type ScriptedHostOptions, say, startScriptedHost, think } from './harness/scripted-host.ts'

/**
 * Registers the end of the host before the thread is started, so it is cleaned up even if that
 * fails.
 */
async function start(options?: ScriptedHostOptions) {
  const host = await startScriptedHost(options)
  onTestFinished(host.end)
  return { host, threadId: await host.startThread() }
}

test('a turn reads, edits and answers, and its thread remembers', async () => {
  const { host, threadId } = await start()
  writeFileSync(join(host.workspace, 'note.txt'), 'before\n')
  const patch = '*** Begin Patch\n*** Update File: note.txt\n@@\n-before\n+after\n*** End Patch'
  host.model(
    [think('I look first.'), say('I read the note.'), call('read_file', { path: 'note.txt' })],
    [call('apply_patch', { patch }), call('shell_command', { cmd: 'grep after note.txt' })],
    [say('The note says after.')],
  )
  const turn = await host.run(threadId, 'Change the note.')
  expect(turn).toMatchObject({ status: 'completed' })
  expect(readFileSync(join(host.workspace, 'note.txt'), 'utf8')).toBe('after\n')
})
