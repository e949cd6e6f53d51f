/*
 * Runs whole tasks through a started Orvo, with the fixture named in each test standing for the
 * agent's part, and judges them by what is left behind: files on disk, the artifact list, the
 * conversation and git history. Each test opens an instance, creates a task and drives it through
 * answerTo, which sends a message and allows approval cards until the turn settles. The closing
 * words are matched first, then the traces of the work. Instances share nothing, except in the
 * worktree test, where two runs in a row use one home.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import type { Page } from '../../src/main/ipc/services.ts'
import { git, makeRepository } from '../../src/main/runtime/worktrees/repository.fixture.ts'
import { serveWeb } from '../../src/platform/chromium/web.fixture.ts'
import type { GeneratedArtifactEntry } from '../../src/shared/files.ts'
import type { PresentedApproval } from '../../src/shared/tasks/approvals.ts'
import type { ConversationSummary } from '../../src/shared/tasks/tasks.ts'
import { firstValue } from '../harness/procedures.ts'
import { type ReadyOptions, type ReadyOrvo, startReadyOrvo } from '../harness/ready-orvo.ts'
import { tempFolder } from '../harness/temp-folder.ts'

/**
 * Ending is registered with the running test, so an instance is closed even when an assertion
 * throws. Because of this, open must be called from inside a test.
 */
async function open(fixture: string, options: ReadyOptions = {}): Promise<ReadyOrvo> {
  const orvo = await startReadyOrvo({ fixture, ...options })
  onTestFinished(orvo.end)
  return orvo
}

/** Sends a message, allows whatever is asked until the turn has ended, and answers the agent's last words. */
async function answerTo(orvo: ReadyOrvo, conversationId: string, text: string): Promise<string> {
  await orvo.send(conversationId, text)
  let hasEnded = false
  // The wait starts before any card is looked for and is not awaited yet, since a turn that stops
  // for approval could not settle while nobody answers. Using finally ends the polling on a
  // rejection too, which the later await then throws.
  const settled = orvo.settled(conversationId).finally(() => {
    hasEnded = true
  })
  // Cards are not filtered by conversation, so whatever the pending list returns is allowed, each
  // for one use. The flag is read after the answers have gone out, so a turn that ended during the
  // pass stops the loop without another sleep.
  const allowCards = async () => {
    for (const { requestId, fingerprint } of await firstValue<PresentedApproval[]>(
      orvo.page,
      'approvals.pending',
    ))
      await orvo.mutate('approvals.respond', { requestId, fingerprint, decision: 'allow_once' })
    return hasEnded
  }
  while (!(await allowCards())) await sleep(50)
  const { lastError, preview } = await settled
  // An error takes the place of the agent's words, so a failed turn shows its cause in the
  // mismatch of the caller's toMatch.
  return lastError ?? preview
}

/**
 * Sorted by name, so expected lists do not depend on the order in which files were made or are
 * listed.
 */
const generatedFiles = async (orvo: ReadyOrvo) =>
  (await orvo.query<GeneratedArtifactEntry[]>('artifacts.list', {})).map(({ name }) => name).sort()

test('local work changes a file and tests it in the sandbox', async () => {
  const orvo = await open('m1-local-work', { env: { ORVO_GUARDIAN_FIXTURE: 'escalate' } })
  writeFileSync(join(orvo.workspace, 'note.txt'), 'before\n')
  const { id } = await orvo.createTask({ cwd: orvo.workspace })
  expect(await answerTo(orvo, id, 'Go')).toMatch(/the sandboxed test passed\.$/)
  expect(readFileSync(join(orvo.workspace, 'note.txt'), 'utf8')).toBe('after\n')
})

test('a patch that came back as an error is put right', async () => {
  const orvo = await open('tool-error-recovery')
  const { id } = await orvo.createTask({ cwd: orvo.workspace })
  expect(await answerTo(orvo, id, 'Go')).toMatch(/memo\.md is written\.$/)
  expect(readFileSync(join(orvo.workspace, 'memo.md'), 'utf8')).toMatch(/^# Notarization/)
})

test('research ends in two stored files', async () => {
  const orvo = await open('m2-artifact')
  await answerTo(orvo, (await orvo.createTask()).id, 'Go')
  expect(await generatedFiles(orvo)).toHaveLength(2)
})

test('the capabilities run writes Office files, reads a connector and presses a button on a web page', async () => {
  const asked: string[] = []
  const site = await serveWeb((request, response) => {
    // The page's button fetches /verified, so finding that path among the requests proves that the
    // button was pressed, whatever the agent says about it.
    asked.push(request.url ?? '')
    response
      .setHeader('content-type', 'text/html')
      .end(`<button onclick="fetch('/verified')">Mark verified</button>`)
  })
  const orvo = await open('m3-capabilities', { env: { ORVO_E2E_BROWSER_URL: `${site}/` } })
  const { id } = await orvo.createTask({ webEnabled: true })
  expect(await answerTo(orvo, id, 'Go')).toMatch(/^Completed the capability run/)
  expect(asked).toContain('/verified')
  expect(await generatedFiles(orvo)).toEqual([
    expect.stringMatching(/^browser-\d+\.png$/),
    'orvo-capability-brief.docx',
    'orvo-capability-deck.pptx',
  ])
})

test('a Mission starts its second segment by itself and completes', async () => {
  const orvo = await open('mission')
  const { id } = await orvo.createTask({ mission: { spendCapMicroUsd: null, activeTimeLimitMs: 600_000 } })
  expect(await answerTo(orvo, id, 'Go')).toMatch(/^Finished the second half/)
  // answerTo sent a single message, so a count of two segments shows that the second began without
  // another one. Settling again here reads the Mission's state after the turn.
  expect((await orvo.settled(id)).mission).toMatchObject({ state: 'completed', segments: 2 })
  expect(await generatedFiles(orvo)).toEqual(['mission-progress.md'])
})

test('a task has another one work in a worktree, and integrates its work after a relaunch', async () => {
  const home = tempFolder()
  const repository = makeRepository(join(home, 'repository'), { 'feature.txt': 'before\n' })
  // Both launches get the same home and repository; the id from the first run would mean nothing
  // to the second with another home.
  const options = { home, env: { ORVO_E2E_WORKTREE_REPO: repository } }
  const first = await open('m4-worktrees', options)
  const { id } = await first.createTask()
  expect(await answerTo(first, id, 'Bring in a specialist')).toMatch(/^The specialist finished\./)
  expect(await answerTo(first, id, 'Go')).toMatch(/^Prepared isolated task/)
  // The first instance has to be gone before the second starts on the same home.
  await first.quit()

  const orvo = await open('m4-worktrees', options)
  const answer = await answerTo(orvo, id, 'Integrate it')
  // Path and branch come from the agent's sentence: "ready at /tmp/w on topic." gives /tmp/w and
  // topic. Without a match the test fails and shows the whole answer.
  const [, path = '', branch] = answer.match(/ready at (.+) on (.+)\.$/) ?? expect.unreachable(answer)
  expect(readFileSync(join(path, 'feature.txt'), 'utf8')).toBe('after from isolated child\n')
  // The range lists commits that the branch has and main lacks, so exactly one commit was added.
  // The next check shows that the repository's own checkout still has the old text.
  expect(git(repository, 'log', '--format=%s', `main..${branch}`)).toBe('Build isolated feature')
  expect(readFileSync(join(repository, 'feature.txt'), 'utf8')).toBe('before\n')

  const { items } = await orvo.query<Page<ConversationSummary>>('conversations.list', {
    includeArchived: true,
  })
  const child = items.find(({ title }) => title === 'Parallel feature task') ?? expect.unreachable()
  expect(child).toMatchObject({ archived: true, parentConversationId: id })
  // A missing path falls back to the root folder, which exists, so the check fails instead of
  // passing for want of a path.
  expect(existsSync(child.workspacePath ?? '/')).toBe(false)
  await expect(orvo.send(child.id, 'More')).rejects.toThrow('This isolated task was integrated')
})
