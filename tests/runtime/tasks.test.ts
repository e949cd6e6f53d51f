/*
 * Follows tasks from creation to deletion and checks what they are allowed, how they are listed,
 * and what survives a restart or a failure. Tests create tasks through the runtime, act through
 * its services, and compare the answers with what lies in the database, the log folder and the
 * workspace. The platform is scripted too: `platform.answers` supplies what the person picks in a
 * dialog, and `platform.calls` records what was asked of it. As the log of a task is named after
 * its thread, listing the log folder shows whether anything was left behind.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, rmdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testDatabases } from '../../src/main/db/databases.fixture.ts'
import type { ExecutionConfig } from '../../src/shared/daemon/threads.ts'
import { MANAGER_CONVERSATION_ID } from '../../src/shared/identifiers.ts'
import { fails } from '../harness/provider/account-service.ts'
import { call, pause, say } from '../harness/provider/model-script.ts'
import { startRuntime } from '../harness/runtime.ts'

/**
 * The plain first page. Tests spread it and override single fields.
 */
const ALL = { projectId: null, includeArchived: false, limit: 50, cursor: null }

test('a task is given what was chosen for it, and no more', async () => {
  const { createTask, paths, workspace, runtime } = await startRuntime()
  // Joins the summary with the configuration in the first line of the log, which is what the
  // daemon was really given.
  const create = async (input: Parameters<typeof createTask>[0]) => {
    const task = await createTask(input)
    const [first = ''] = readFileSync(join(paths.rollouts, `${task.threadId}.jsonl`), 'utf8').split('\n')
    const config: ExecutionConfig = JSON.parse(first).config
    return { ...(await task.summary()), config }
  }
  // The blanks around the instructions are there to be trimmed: the daemon gets 'Be brief.'.
  await runtime.settings.update({
    model: { tier: 'pro', effort: 'low' },
    agent: { instructions: ' Be brief. ' },
  })

  const parent = await create({ webEnabled: true })
  expect(parent).toMatchObject({
    title: 'Untitled task',
    workspacePath: workspace,
    modelTier: 'pro',
    effort: 'xhigh',
  })
  // The root of the runtime's own data is barred from reading. `arrayContaining` allows further
  // tools here, while the plain array for the child below has to match exactly.
  expect(parent.config).toMatchObject({
    developerInstructions: 'Be brief.',
    sandbox: { enabled: true, writableRoots: [workspace], readDenylist: [paths.root] },
    dynamicTools: expect.arrayContaining(['browser', 'create_task']),
  })

  // Without a folder there is nothing to write to and no sandbox, and without web access no
  // browser tool. A child also lacks `create_task`, which its parent has.
  const child = await create({ cwd: null, webEnabled: false, parentConversationId: parent.id })
  expect(child.workspacePath).toBeNull()
  expect(child.config).toMatchObject({
    workspaceRoot: null,
    sandbox: { enabled: false, writableRoots: [] },
    baseInstructions: expect.stringContaining('You were created by another task'),
    dynamicTools: ['create_document', 'create_presentation', 'create_spreadsheet', 'memory_commit'],
  })

  // The fixed id alone makes it the manager: the title asked for is overruled and it gets no
  // folder.
  const manager = await create({ id: MANAGER_CONVERSATION_ID, title: 'Mine' })
  expect(manager).toMatchObject({ title: 'Task manager', profile: 'manager', workspacePath: null })
})

test('the interface can give a task only a folder that the person has chosen', async () => {
  const { services, platform, workspace } = await startRuntime()
  // Two links in the same folder: one leads to a place inside it, the other to the root of the
  // disk.
  const [below, link, wayOut] = [join(workspace, 'a'), join(workspace, 'link'), join(workspace, 'way-out')]
  mkdirSync(below)
  symlinkSync(below, link)
  symlinkSync('/', wayOut)
  const refused = (path: string) =>
    expect(services.system.chosenWorkspace(path)).rejects.toThrow(/^Choose the folder/)
  // Nothing has been chosen yet, so even a harmless folder is refused.
  await refused(below)
  platform.answers.push(workspace)
  await services.system.chooseWorkspace()
  // A folder below the chosen one is allowed, and the link is returned as its target, so the
  // caller works with the real path.
  expect(await services.system.chosenWorkspace(link)).toBe(below)
  // Paths are judged by where they lead. The last one is put together by hand because `join` would
  // resolve the two dots beforehand.
  for (const path of ['/', wayOut, `${workspace}/..`]) await refused(path)
})

test('a folder that becomes a link takes neither its task along, nor the next run of a saved one', async () => {
  const { createTask, db, service, services, workspace } = await startRuntime()
  const folder = join(workspace, 'docs')
  mkdirSync(folder)
  // Lies outside the task's folder, but would be within reach through the link.
  writeFileSync(join(workspace, 'diary.txt'), 'private')
  const task = await createTask({ cwd: folder })
  const saved = await services.savedTasks.save({ conversationId: task.id, instruction: 'Sum up' })
  // As a command of another task can do, or a program that git runs in a repository.
  const replace = () => {
    rmdirSync(folder)
    symlinkSync(workspace, folder)
  }
  const reading = [call('read_file', { path: 'diary.txt' }), call('shell_command', { cmd: 'cat diary.txt' })]
  // `replace` runs as part of the model's reply, so the folder turns into a link after the turn
  // has begun, when a check at its start alone would be too late.
  service.model([replace, ...reading], [say('Done.')])
  await task.send('Read it')
  await task.idle()
  const refusal = `The folder ${folder} was replaced`
  // Both ways of reading, by tool and by command, have to be refused, and the model is told why.
  expect(service.asked.at(-1)?.messages.at(-1)?.content).toMatchObject(
    reading.map(() => ({ is_error: true, content: expect.stringContaining(refusal) })),
  )

  const toPerson = { code: 'CONFLICT', message: expect.stringContaining(refusal) }
  await expect(task.send('Again')).rejects.toMatchObject(toPerson)
  await expect(services.savedTasks.runNow(saved.id)).rejects.toMatchObject(toPerson)
  // The refused run is still entered as failed, with the same reason, so the person can find out
  // about it later.
  expect(await services.savedTasks.runs(saved.id)).toMatchObject([
    { outcome: 'failed', error: toPerson.message },
  ])
  // The stored folder stays the one that was chosen and does not follow the link.
  expect(db.all('SELECT cwd FROM threads')).toEqual([{ cwd: folder }])
})

test('a creation that fails leaves nothing behind, and takes nothing from the task whose id it wanted', async () => {
  const { createTask, paths, workspace, services } = await startRuntime()
  const { id, threadId } = await createTask()
  writeFileSync(join(workspace, 'file'), '')
  // Four reasons to fail: an id already in use, a file in place of a folder, a manager profile
  // asked for directly, and a project that does not exist.
  for (const input of [
    { id },
    { cwd: join(workspace, 'file') },
    { profile: 'manager' },
    { projectId: randomUUID() },
  ] as const)
    await expect(createTask(input)).rejects.toThrow()
  // The first task is still listed and its log is the sole one, so the failed attempts neither
  // replaced it nor left files.
  expect((await services.conversations.list(ALL)).items).toMatchObject([{ id }])
  expect(readdirSync(paths.rollouts)).toEqual([`${threadId}.jsonl`])
})

test('a task that is deleted while it runs is gone, with its queue, its log and its browser profile', async () => {
  const { createTask, paths, service, services, runtime, platform } = await startRuntime()
  const task = await createTask()
  const held = pause()
  // The pause is not released, so the task is still running when it is removed.
  service.model([held.here])
  await task.send('Work.')
  await held.reached
  await task.send('More.', { source: 'manager' })
  expect(await services.conversations.remove({ conversationId: task.id })).toEqual({ filesRemoved: 1 })
  await expect(task.summary()).rejects.toThrow('That task no longer exists.')
  expect(readdirSync(paths.rollouts)).toEqual([])
  // Removal has to end the turn and drop 'More.' as well, or the runtime would count as busy for a
  // task that is gone.
  expect(runtime.isBusy().busy).toBe(false)
  expect(platform.calls).toContainEqual(['profiles.remove', expect.stringMatching(/^persist:orvo-browser-/)])
})

test('a task that is deleted while the daemon is down leaves no log behind', async () => {
  const { createTask, killDaemon, services, paths } = await startRuntime()
  const task = await createTask()
  // The log has to go even though no daemon is running to delete it when the removal is called.
  await killDaemon()
  await services.conversations.remove({ conversationId: task.id })
  expect(readdirSync(paths.rollouts)).toEqual([])
})

test('tasks are listed page by page, those that wait for the person first, the archived ones only on request', async () => {
  const { createTask, services, db } = await startRuntime()
  const { conversations } = services
  for (const title of ['1', '2', '3', '4']) {
    const { id } = await createTask({ title })
    if (title === '3') await conversations.archive({ conversationId: id, archived: true })
  }
  // Makes the titles serve as times, so the order is fixed: 4, 3, 2, 1. With 3 archived, the first
  // page of two holds 4 and 2, and the second holds 1.
  db.exec('UPDATE conversations SET updated_at = title')
  const first = await conversations.list({ ...ALL, limit: 2 })
  expect(first.items).toMatchObject([{ title: '4' }, { title: '2' }])
  const rest = await conversations.list({ ...ALL, limit: 2, cursor: first.nextCursor })
  expect(rest).toMatchObject({ items: [{ title: '1' }], nextCursor: null })
  // An unreadable cursor starts from the beginning instead of failing.
  expect((await conversations.list({ ...ALL, includeArchived: true, cursor: 'junk' })).items).toHaveLength(4)

  // Now all of them wait for the person, and such tasks are listed beyond the limit: three come
  // back for a limit of 1. The cursor is '4', the time of the one row the limit covers.
  db.exec('UPDATE threads SET awaits_hand_back = 1')
  const waiting = await conversations.list({ ...ALL, limit: 1 })
  expect(waiting).toMatchObject({ items: [{ title: '4' }, { title: '2' }, { title: '1' }], nextCursor: '4' })
})

test('over read-only databases tasks can be read and exported, and nothing can be begun', async () => {
  const stores = testDatabases()
  const orvo = await startRuntime(stores)
  const task = await orvo.createTask({ title: 'Résumé notes!' })
  orvo.service.model([say('Noted.')])
  await task.send('Note this.')
  await task.idle()
  await orvo.relaunch(() => {
    // `query_only` makes SQLite refuse writes, and the property tells code that asks beforehand.
    // Opening the databases normally first is what allows the task to be made.
    for (const db of Object.values(stores)) {
      db.exec('PRAGMA query_only = ON')
      Object.defineProperty(db, 'readOnly', { value: true })
    }
  })

  const { conversations, system } = orvo.services
  expect(await system.runtimeHealth()).toMatchObject({ state: 'healthy' })
  expect((await conversations.list(ALL)).items).toMatchObject([{ preview: 'Noted.' }])
  const file = join(orvo.workspace, 'export.md')
  // No answer is lined up for the dialog, which counts as the person cancelling it.
  expect(await conversations.exportMarkdown({ conversationId: task.id })).toEqual({ exported: false })
  orvo.platform.answers.push(file)
  expect(await conversations.exportMarkdown({ conversationId: task.id })).toEqual({ exported: true })
  expect(readFileSync(file, 'utf8')).toMatch(/Note this\..*Noted\./s)
  // The suggested name is made from 'Résumé notes!': lower case, the accents and the blank turned
  // into single hyphens, and no hyphen left at the end for the exclamation mark.
  expect(orvo.platform.calls).toContainEqual([
    'dialogs.saveFile',
    expect.objectContaining({ name: 're-sume-notes.md' }),
  ])

  const refusal = { code: 'CONFLICT', message: expect.stringContaining('read-only') }
  await expect(task.send('More.')).rejects.toMatchObject(refusal)
  await expect(orvo.createTask()).rejects.toMatchObject(refusal)
})

test('a task that failed, or waits for its browser, says so after a relaunch too', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask()
  orvo.service.model(fails(529, 'Overloaded.'))
  await task.send('Work.')
  const failure = { status: 'error', lastError: 'Claude had a problem. Try again in a moment.' }
  await expect.poll(task.summary).toMatchObject({ ...failure, awaitsHandBack: false })
  // Sets the flag directly in the database, so that the start has to read it, along with the
  // failure, from there.
  await orvo.relaunch(() => orvo.db.exec('UPDATE threads SET awaits_hand_back = 1'))
  expect(await task.summary()).toMatchObject({ ...failure, awaitsHandBack: true })

  orvo.service.model([say('Done.')])
  await task.send('Again.')
  await task.idle()
  // A later success must clear the failure for good, not just until the next start.
  await orvo.relaunch()
  expect(await task.summary()).toMatchObject({ status: 'idle', lastError: null })
})

test('whether edits apply unasked is obeyed in a task that exists, also by the next daemon', async () => {
  const { createTask, service, services, runtime, workspace, killDaemon } = await startRuntime()
  const task = await createTask()
  const edit = (name: string) =>
    call('apply_patch', { patch: `*** Begin Patch\n*** Add File: ${name}\n+text\n*** End Patch` })
  await runtime.settings.update({ agent: { fileEdits: 'ask' } })
  // The first round asks the daemon that was running when the setting changed. It is killed at the
  // end, so the second round shows that a new daemon obeys the setting too.
  for (const name of ['asked', 'asked again']) {
    service.model([edit(name)])
    await task.send('Write it.')
    await expect.poll(services.approvals.pending).toMatchObject([{ kind: 'fileChange', guardian: null }])
    await services.threads.interrupt({ conversationId: task.id })
    await task.idle()
    await killDaemon()
  }
  await runtime.settings.update({ agent: { fileEdits: 'auto-reversible' } })
  // The reply after the edit is a verdict that allows it, which takes the place of the person's
  // answer.
  service.model([edit('unasked')], [say('{"riskLevel":"low","rationale":"Small.","outcome":"allow"}')])
  service.model([say('Done.')])
  await task.send('Write it.')
  await task.idle()
  // The edits that were stopped while waiting have left no files.
  expect(readdirSync(workspace)).toEqual(['unasked'])
})
