/*
 * Runs the patch tool against real files in a temporary thread, with a stubbed approval in place
 * of the person. Each case writes its files, sends a patch through the helper, and then looks at
 * the result, at what the approval was asked, at the last completed timeline item and at the disk.
 * The fixture and the journal are made anew before each test, so no case sees the files of
 * another. Together the cases cover the rung, the binding of the approval to the preview, changes
 * made during the wait, and rollback.
 */
import { mkdirSync, readFileSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { canonicalActionFingerprint } from '../../node/action-fingerprint.ts'
import type { FileChangeItem } from '../../shared/daemon/thread-items.ts'
import type { ActionClassification, ApprovalDetail, AuthorizationResult } from '../contracts.ts'
import { type ThreadFixture, threadFixture } from '../thread.fixture.ts'
import { ChangeJournal } from './change-journal.ts'
import { patchTool } from './patch-tool.ts'

let thread: ThreadFixture
let journal: ChangeJournal
beforeEach(() => {
  thread = threadFixture()
  journal = new ChangeJournal(join(thread.base, 'journal'))
})
afterEach(() => thread.remove())

const ALLOWED: AuthorizationResult = { allowed: true, decision: 'human', reason: 'Approved by the person.' }
const DECLINED: AuthorizationResult = { allowed: false, decision: 'denied', reason: 'No.' }

/** Runs the tool; the answer may take its time and do something first. */
async function patch(lines: string[], answer: () => AuthorizationResult = () => ALLOWED) {
  const asked: { classification: ActionClassification; detail: ApprovalDetail | undefined }[] = []
  const execute = patchTool({
    store: thread.store,
    journal,
    // The request is recorded before the answer is made, so an answer that changes files acts
    // after the plan was shown and before anything is written.
    authorize: async (_state, _turn, classification, detail) => {
      asked.push({ classification, detail })
      return answer()
    },
  })
  const text = ['*** Begin Patch', ...lines, '*** End Patch'].join('\n')
  const result = await execute(thread.call({ patch: text }))
  // Only the first request is spread into the result. A patch that is refused while it is planned
  // rejects at the call above and never gets here.
  return { ...result, ...asked[0], item: thread.completed().at(-1) as FileChangeItem }
}

const at = (name: string) => join(thread.workspace, name)
const read = (name: string) => readFileSync(at(name), 'utf8')

test('what was approved is what is written, and can be undone', async () => {
  writeFileSync(at('a.txt'), 'one\ntwo\n')
  const lines = ['*** Update File: a.txt', '-two', '+three', '*** Add File: b.txt', '+new']
  const { success, text, classification, detail, item } = await patch(lines)
  expect([success, text]).toEqual([true, 'Applied to 2 files (+2 / -1).'])
  expect([read('a.txt'), read('b.txt')]).toEqual(['one\nthree\n', 'new\n'])
  expect(classification?.rung).toBe(1)

  // The main process makes the fingerprint from what it is sent.
  if (detail?.kind !== 'file') throw new Error('no file detail')
  const { paths, preview } = detail
  // Built only from the detail that was sent for approval. If the tool classified by anything that
  // the detail lacks, the two fingerprints would differ.
  const sent = {
    tool: 'apply_patch',
    argvTokens: paths,
    cwd: thread.workspace,
    actionText: preview,
    writePaths: paths,
  }
  expect(canonicalActionFingerprint(sent)).toBe(classification?.fingerprint)

  expect(item).toMatchObject({
    status: 'completed',
    decision: 'human',
    reversible: true,
    undoStatus: 'available',
  })
  await journal.undo(item.changeSetId ?? '', thread.workspace)
  expect(read('a.txt')).toBe('one\ntwo\n')
})

/**
 * Gives the patch lines for a number of new files of equal length: added(10, 50) makes 10
 * operations and 500 added lines, exactly on both limits for a low-risk patch.
 */
const added = (files: number, lines: number) =>
  Array.from({ length: files }, (_, at) => [
    `*** Add File: new-${at}.txt`,
    ...Array(lines).fill('+line'),
  ]).flat()
test.each([
  ['adds ten files', 1, added(10, 50)],
  ['adds eleven', 2, added(11, 1)],
  ['has more than 500 lines', 2, added(1, 501)],
  ['moves a file', 2, ['*** Update File: a.txt', '*** Move to: b.txt', '-one', '+two']],
  ['deletes a file', 2, ['*** Delete File: a.txt']],
  ['writes what runs later by itself', 2, ['*** Add File: package.json', '+{}']],
])('a patch that %s is on rung %i', async (_, rung, lines) => {
  writeFileSync(at('a.txt'), 'one\n')
  // The rung is settled before the answer, so declining is enough to read it and leaves a.txt as
  // it was.
  expect((await patch(lines, () => DECLINED)).classification?.rung).toBe(rung)
})

test('without approval nothing is written', async () => {
  const held: AuthorizationResult = {
    allowed: false,
    decision: 'held',
    reason: 'Later.',
    endCause: 'approval_held',
  }
  const { text, endCause, item } = await patch(['*** Add File: a.txt', '+a'], () => held)
  expect([text, endCause, item.status]).toEqual(['Later.', 'approval_held', 'interrupted'])
  expect(() => read('a.txt')).toThrow('ENOENT')
})

test('a patch that changes a file twice is refused before there is anything to show', async () => {
  writeFileSync(at('a.txt'), 'old\n')
  // The two spellings resolve to one path. The plan throws on the second, before an item exists,
  // which is why the call rejects and nothing was sent.
  const rewrite = patch(['*** Delete File: a.txt', '*** Add File: ./a.txt', '+new'])
  await expect(rewrite).rejects.toThrow(`the patch changes ${at('a.txt')} more than once`)
  expect(thread.sent).toEqual([])
})

test('an approval tells files apart that differ only past what is shown of them', async () => {
  const shown = Array(400).fill('+harmless')
  const add = (end: string) => patch(['*** Add File: long.sh', ...shown, `+${end}`], () => DECLINED)
  const [one, other] = [await add('harmless'), await add('evil')]
  expect(one.classification?.fingerprint).not.toBe(other.classification?.fingerprint)
  // The hidden part splits into the last line and an empty string after its line feed; the second
  // is not counted, hence 1.
  expect(other.item.patchPreview).toMatch(/harmless\n… 1 more lines, with the SHA-256 [\da-f]{64}$/)
})

test('a folder that leads elsewhere since the approval is not followed', async () => {
  mkdirSync(at('docs'))
  mkdirSync(at('.git/hooks'), { recursive: true })
  // The swap happens between the two plans: docs/pre-commit is approved as a path in docs, and
  // resolves into .git/hooks when the patch is planned again.
  const { text, item } = await patch(['*** Add File: docs/pre-commit', '+evil'], () => {
    renameSync(at('docs'), at('was-docs'))
    symlinkSync('.git/hooks', at('docs'))
    return ALLOWED
  })
  expect(text).toBe('The patch was rolled back: a file lies elsewhere now than when the change was approved.')
  expect([item.status, item.reversible]).toEqual(['failed', false])
  expect(() => read('.git/hooks/pre-commit')).toThrow('ENOENT')
})

// Replaced lines bring the patch's own line end, so "b\r" becomes "c" while the untouched "a\r"
// keeps its carriage return. A byte order mark stays first whether or not the patch repeats it,
// even above a newly inserted line.
test.each([
  ['the only line', 'only\n', ['-only'], ''],
  ['an empty line in place of all', 'only\n', ['-only', '+'], '\n'],
  ['a file without a last line feed', 'a\nb', ['-a', '+c'], 'c\nb'],
  ['an empty file', '', ['+a'], 'a\n'],
  ['a file with carriage returns', 'a\r\nb\r\n', ['-b', '+c'], 'a\r\nc\n'],
  ['a file with a byte order mark', '\ufeffa\nb\n', [' a', '-b', '+c'], '\ufeffa\nc\n'],
  ['the same, from a patch with the mark', '\ufeffa\n', ['-\ufeffa', '+\ufeffb'], '\ufeffb\n'],
  ['the same, with a new first line', '\ufeffa\n', ['+b'], '\ufeffb\na\n'],
])('an update keeps the beginning and the end of %s', async (_case, before, hunk, after) => {
  writeFileSync(at('a.txt'), before)
  await patch(['*** Update File: a.txt', ...hunk])
  expect(read('a.txt')).toBe(after)
})

// The reasons are pieces of a regular expression. The endless case fails by arithmetic: 3000 hunks
// that may each move 50,000 lines cost 150,000,000, above the limit of 100,000,000, though none of
// them has context to look for.
test.each([
  ['a.bin', ['*** Delete File: a.bin'], 'is binary and cannot be patched'],
  ['latin.txt', ['*** Update File: latin.txt', '-a', '+b'], 'is binary and cannot be patched'],
  ['taken', ['*** Add File: taken', '+a'], 'taken already exists'],
  ['no folder', ['*** Add File: new/a.txt', '+a'], 'the folder .*/new does not exist'],
  ['huge', ['*** Delete File: huge'], 'too large to be changed together'],
  ['endless work', ['*** Update File: long', ...Array(3000).fill('@@\n+a')], 'too many hunks'],
])('%s is refused after the approval, with nothing changed', async (_case, lines, reason) => {
  writeFileSync(at('a.bin'), Buffer.from([97, 0]))
  // A lone 0xe9 at the end is not valid UTF-8. Decoding and writing it back would change the byte,
  // which the last check would notice.
  writeFileSync(at('latin.txt'), Buffer.from([97, 10, 0xe9]))
  writeFileSync(at('a.txt'), 'a\n')
  writeFileSync(at('long'), 'line\n'.repeat(50_000))
  writeFileSync(at('huge'), '')
  // Sets the length without writing 75 MiB of data.
  truncateSync(at('huge'), 75 * 2 ** 20)
  // A link to nothing still occupies the name, so adding a file there must fail.
  symlinkSync('nowhere', at('taken'))
  const { success, text } = await patch(lines)
  expect(success).toBe(false)
  expect(text).toMatch(new RegExp(`^The patch was rolled back: .*${reason}.*\\.$`))
  expect([read('a.txt'), readFileSync(at('latin.txt')).at(-1)]).toEqual(['a\n', 0xe9])
})
