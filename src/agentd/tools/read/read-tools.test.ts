/*
 * Runs the reading, listing and searching tools against real files and checks the sentences that
 * come back. Each test gets a fresh thread fixture, writes files into its workspace and calls a
 * tool through use(), which goes by way of readTools, so that validation, authorization and the
 * timeline item take part as well. Two tests go deeper: one pulls paths straight from
 * filesThatMatch, and the last tries globToRegExp on bare paths. Many answers are compared word
 * for word, so new wording in a tool has to be repeated here.
 */
import { execFile, execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { PathGuard } from '../../../node/path-guard/path-guard.ts'
import type { LocalToolCallItem } from '../../../shared/daemon/thread-items.ts'
import { type ThreadFixture, threadFixture } from '../../thread.fixture.ts'
import { globToRegExp } from './glob.ts'
import { filesThatMatch } from './matching-files.ts'
import { PassedOver } from './passed-over.ts'
import { type ReadToolUse, readTools } from './read-tools.ts'

// With "spy" the real functions still run, which mkfifo below needs, while a single test can
// replace one call of execFile.
vi.mock('node:child_process', { spy: true })

let thread: ThreadFixture
beforeEach(() => {
  thread = threadFixture()
})
afterEach(() => thread.remove())

/**
 * Joining ".." to a name gives its parent folder, so "b/c/d" first creates b/c. Content may be a
 * Buffer for bytes that are not valid UTF-8.
 */
function write(files: Record<string, string | Buffer>) {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(join(thread.workspace, name, '..'), { recursive: true })
    writeFileSync(join(thread.workspace, name), content)
  }
}

/** Runs a tool; in its answer the workspace reads "W". */
async function use(name: ReadToolUse['name'], input: object) {
  const execute = readTools({
    store: thread.store,
    // Rung 0 passes and any other rung is denied with the classifier's own reason, so no test
    // waits for a person and the refusal's wording can be checked.
    authorize: async (_state, _turn, { rung, reason }) =>
      rung === 0
        ? { allowed: true, decision: 'auto', reason }
        : { allowed: false, decision: 'denied', reason },
  })
  // The cast lets a test hand over a plain object. readTools takes its input as validated already
  // and does not parse it against the schemas.
  const { success, text } = await execute(thread.call({ name, input } as ReadToolUse))
  // The workspace path is replaced throughout the text, not just in its first line, because search
  // repeats it on every hit.
  return { success, text: text.replaceAll(thread.workspace, 'W') }
}

test('a file is read by numbered lines, as many as were asked for', async () => {
  write({
    'two.txt': 'one\ntwo\n',
    'many.txt': Array.from({ length: 100 }, (_, at) => `line ${at + 1}`).join('\n'),
  })
  expect(await use('read_file', { path: 'two.txt' })).toEqual({
    success: true,
    text: 'W/two.txt\n1\tone\n2\ttwo\n3\t',
  })
  // Offset 10 skips 9 lines and the limit shows 2, so 100 - 9 - 2 = 89 remain.
  const part = await use('read_file', { path: 'many.txt', offset: 10, limit: 2 })
  expect(part.text).toBe('W/many.txt\n10\tline 10\n11\tline 11\n… 89 more lines')
  // An offset past the end is no error: nothing is left to show, the rest comes out negative, and
  // only the path line remains.
  expect((await use('read_file', { path: 'two.txt', offset: 9 })).text).toBe('W/two.txt\n')
  expect(thread.completed()[0]).toMatchObject({
    type: 'localToolCall',
    status: 'completed',
    input: { path: 'two.txt' },
    paths: [join(thread.workspace, 'two.txt')],
    resultSummary: 'read_file completed.',
  })
})

// In the first row no letter beyond ASCII decodes as UTF-8, so the bytes are taken for
// Windows-1252, where 0x80 is the euro sign. In the second the intact "ü" outweighs the stray
// byte. The third is valid UTF-8 that merely contains the replacement character, so it must not be
// taken for damage.
test.each([
  [
    'Windows-1252',
    Buffer.from('M\xfcller;12,50 \x80', 'latin1'),
    ' (read as Windows-1252)\n1\tMüller;12,50 €',
  ],
  ['damaged UTF-8', Buffer.concat([Buffer.from('Müller'), Buffer.of(0xfc)]), '\n1\tMüller\ufffd'],
  ['UTF-8 that tells of damage', 'M\ufffdller', '\n1\tM\ufffdller'],
])('a file in %s is read as it was meant', async (_, content, text) => {
  write({ 'a.csv': content })
  expect((await use('read_file', { path: 'a.csv' })).text).toBe(`W/a.csv${text}`)
})

test.each([
  ['gone.txt', 'gone.txt does not exist.'],
  ['gone/a.txt', 'gone/a.txt does not exist.'],
  [
    'large.txt',
    'W/large.txt is 1500001 bytes, which is too large to read in one go. Narrow it down with search or, above 4 MB, with a command.',
  ],
  ['report.docx', 'That is not a text file.'],
  ['dangling', 'Access to W/dangling is refused: target is a symbolic link. This is a hard limit'],
  ['folder', 'folder is not a regular file. A folder is shown by list_dir.'],
  ['../user-data/app.sqlite', 'path is inside the denied subtree'],
  ['.env', 'credential-shaped path W/.env'],
])('reading %s fails with a sentence', async (path, sentence) => {
  // large.txt is one byte over the limit of 1,500,000, and the zero byte is what makes report.docx
  // count as no text.
  write({ 'large.txt': 'x'.repeat(1_500_001), 'report.docx': 'PK\0', 'folder/a': '', '.env': 'hidden' })
  symlinkSync('nowhere', join(thread.workspace, 'dangling'))
  // Asking for a single line does not help with the large file, since the size is checked before
  // anything is read.
  const { success, text } = await use('read_file', { path, offset: 1, limit: 1 })
  expect([success, text]).toEqual([false, expect.stringContaining(sentence)])
  expect((thread.completed()[0] as LocalToolCallItem).status).toBe('failed')
})

test('a listing goes as deep as asked, and says what it did not enter or show', async () => {
  write({ 'b/c/d': '', 'a.txt': '', '.hidden': '', '.env': '', 'node_modules/x/y': '', 'b/talk.key': '' })
  symlinkSync('/etc', join(thread.workspace, 'etc'))
  // The first line names the folder itself and is dropped, leaving the entries and notes.
  const rows = async (input: object) =>
    (await use('list_dir', { path: '.', ...input })).text.split('\n').slice(1)
  expect(await rows({})).toEqual(['a.txt', 'b/', 'node_modules/'])
  // The two closed entries are .env and b/talk.key. The link to /etc is neither listed nor
  // counted. node_modules gets its remark only here, where the depth would have led into it.
  expect(await rows({ depth: 3, include_hidden: true })).toEqual([
    '.hidden',
    'a.txt',
    'b/',
    'b/c/',
    'b/c/d',
    'node_modules/ (not entered)',
    'Not shown: files and folders that are closed to you (2).',
  ])
})

test.each([
  ['list_dir', { path: 'empty' }, true, 'W/empty is empty.'],
  ['list_dir', { path: 'hidden' }, true, 'W/hidden holds only links, and hidden or closed files.'],
  ['list_dir', { path: 'a.txt' }, false, 'W/a.txt is not a folder.'],
  ['list_dir', { path: 'gone' }, false, 'gone does not exist.'],
  ['list_dir', { path: '..' }, false, /^reaches outside every workspace root/],
  ['search', { pattern: 'b', path: 'gone' }, false, 'gone does not exist.'],
  ['search', { pattern: 'b', path: 'a.txt/b' }, false, 'a.txt/b does not exist.'],
  ['search', { pattern: 'b', path: 'pipe' }, false, 'Could not read pipe: it is neither a file nor a folder'],
] as const)('%s with %o says "none" only when it has looked', async (name, input, success, text) => {
  write({ 'a.txt': 'a', 'hidden/.a': '', 'hidden/.env': '' })
  mkdirSync(join(thread.workspace, 'empty'))
  // A named pipe is neither file nor folder, and simply opening one for reading can block until
  // somebody writes to it.
  execFileSync('mkfifo', [join(thread.workspace, 'pipe')])
  // stringMatching turns a plain string into an unanchored regular expression, so these texts need
  // only occur somewhere in the answer.
  expect(await use(name, input)).toEqual({ success, text: expect.stringMatching(text) })
})

test('with the home folder opened, nothing looks into the Library by the way', async () => {
  // As the workspace now is the home folder, its own Library counts as a system folder, while
  // Work/Library is an ordinary one and is searched. The one closed entry is .ssh.
  vi.stubEnv('HOME', thread.workspace)
  onTestFinished(() => void vi.unstubAllEnvs())
  write({ 'Library/Mail/a': 'a', '.ssh/b': 'a', 'Work/Library/a': 'a' })
  expect((await use('search', { pattern: 'a' })).text).toBe(
    "W/Work/Library/a:1:a\nNot searched: files and folders that are closed to you (1), the system's folders (1).",
  )
  expect((await use('list_dir', { path: '.', depth: 2 })).text).toBe(
    'W\nLibrary/ (not entered)\nWork/\nWork/Library/',
  )
})

// Root may read folders whatever their mode, so the refusal would not occur. Where getuid does not
// exist, the test runs.
test.skipIf(process.getuid?.() === 0)('a folder that may not be read is no empty one', async () => {
  write({ 'closed/a': 'a', 'b/c/a': 'a' })
  const closed = [join(thread.workspace, 'closed'), join(thread.workspace, 'b/c')]
  for (const folder of closed) chmodSync(folder, 0)
  // Mode 0 leads to EACCES, which has no extra hint on any platform, so the sentence ends here on
  // a Mac too.
  const refusal = { success: false, text: 'closed is there, but the system does not let Orvo read it.' }
  expect(await use('list_dir', { path: 'closed' })).toEqual(refusal)
  expect(await use('search', { pattern: 'a', path: 'closed' })).toEqual(refusal)
  expect((await use('list_dir', { path: 'b', depth: 2 })).text).toBe('W/b\nc/ (cannot be read)')
  expect((await use('search', { pattern: 'a' })).text).toBe(
    'No match for /a/ under W.\nNot searched: files and folders that cannot be read (2).',
  )
  // The contents of a folder without permissions cannot be listed, and so could not be deleted
  // when the fixture is cleaned up.
  for (const folder of closed) chmodSync(folder, 0o700)
})

test('a search says where it stopped among very many files', async () => {
  // One file more than the 20,000 that a search looks at. The pattern matches none of them, so the
  // limit on matches cannot end the search first.
  write(Object.fromEntries(Array.from({ length: 20_001 }, (_, at) => [`${at}`, 'a'])))
  expect((await use('search', { pattern: 'b' })).text).toBe(
    'No match for /b/ under W.\nStopped after 20000 files. Narrow it down with path or glob.',
  )
})

test('a search shows matching lines with their neighbours, in the order of the files', async () => {
  write({
    'b.txt': 'one\ntwo needle\nthree',
    'a/a.txt': 'needle',
    'a/b.md': 'Needle',
    '.env': 'needle',
    'dist/x': 'needle',
  })
  // The large file has 6 + 4,000,000 bytes, just enough to be passed over. In latin.txt the lone
  // byte becomes a replacement character, yet the ASCII word after it is still found: search does
  // not switch to Windows-1252 as read_file does.
  write({
    binary: 'needle\0',
    large: `needle${'\n'.repeat(4_000_000)}`,
    'latin.txt': Buffer.from('n\xe9edle needle', 'latin1'),
  })
  symlinkSync('b.txt', join(thread.workspace, 'link.txt'))
  expect(await use('search', { pattern: 'need.e$', context_lines: 1 })).toEqual({
    success: true,
    text: 'W/a/a.txt:1:needle\nW/b.txt-1-one\nW/b.txt:2:two needle\nW/b.txt-3-three\nW/latin.txt:1:n\ufffdedle needle\nNot searched: files and folders that are closed to you (1), files larger than 4 MB (1), files that are not text (1), folders named dist (1), links (1).',
  })
  // Files that do not fit the glob drop out of the notes, so .env, the binary and the large file
  // go unmentioned. The skipped folder and the link are reported all the same.
  const only = await use('search', { pattern: 'needle', case_insensitive: true, glob: '*.md' })
  expect(only.text).toBe('W/a/b.md:1:Needle\nNot searched: folders named dist (1), links (1).')
  expect((await use('search', { pattern: 'needle', path: 'a/a.txt' })).text).toBe('W/a/a.txt:1:needle')
  // The expression allows nothing after the stop line: a search that ended at its matches leaves
  // out what it did not search.
  expect((await use('search', { pattern: 'needle', max_results: 2 })).text).toMatch(
    /^(W.*\n){2}… stopped at 2 matches$/,
  )
  expect(await use('search', { pattern: 'absent', path: 'a' })).toEqual({
    success: true,
    text: 'No match for /absent/ under W/a.',
  })
  expect((await use('search', { pattern: '(a' })).text).toMatch(
    /^That is not a valid regular expression: Invalid/,
  )
})

test.each([
  ['pattern', { pattern: '(a+)+$' }],
  ['pattern for short lines', { pattern: '(a|b)+c' }],
  ['glob', { pattern: 'a', glob: `${'*a'.repeat(30)}b` }],
])('a %s that would match for ever is given up', async (_name, input) => {
  // The hundred letters make nested repetition backtrack, in the content as well as in the file
  // name for the glob. long.txt has 3,800,000 characters, which keeps it below the size limit, so
  // that it is really matched.
  write({ [`${'a'.repeat(100)}.txt`]: `${'a'.repeat(100)}!`, 'long.txt': 'ab'.repeat(1_900_000) })
  expect(await use('search', input)).toEqual({
    success: false,
    text: 'The pattern takes too long to match. Simplify it, or narrow the search down with path or glob.',
  })
})

test('of a very long line only the surroundings of the match are shown, so that other hits have room', async () => {
  write({ 'a.min.js': `${'a'.repeat(1000)}needle${'b'.repeat(1_000_000)}`, 'b.js': 'needle' })
  // The match begins at 1000, so the excerpt starts 500 before it and holds 2000 characters: 500 +
  // 6 + 1494. Both ends are cut, hence two ellipses.
  expect((await use('search', { pattern: 'needle' })).text).toBe(
    `W/a.min.js:1:…${'a'.repeat(500)}needle${'b'.repeat(1494)}…\nW/b.js:1:needle`,
  )
})

test('a search stops before repeated context fills the memory', async () => {
  // Each line has exactly 2000 characters and is not shortened. With ten neighbours on either side
  // a hit takes up to 21 lines, some 42,000 characters, so 2 MiB are full after fifty-odd hits,
  // well before the default of 100. The exact number varies with the length of the workspace path,
  // which each line repeats.
  write({
    'a.txt': Array(100)
      .fill(`needle${'x'.repeat(1994)}`)
      .join('\n'),
  })
  const { text } = await use('search', { pattern: 'needle', context_lines: 10 })
  expect(text).toMatch(/\n… stopped at 5\d matches$/)
})

test('a search finds letters beyond ASCII in names however they are written, and says where it cannot know them', async () => {
  // NFD stores the "ü" of the name as a "u" and a combining mark, while the glob below has it as
  // one character.
  write({ [`${'Müller'.normalize('NFD')}.txt`]: 'a', 'bank.csv': Buffer.from('M\xfcller;1', 'latin1') })
  const found = async (input: object) => (await use('search', input)).text
  expect(await found({ pattern: 'a', glob: '*Müller*' })).toMatch(/^W.*:1:a$/)
  // In bank.csv the "ü" is a single byte that decodes to a replacement character, so the pattern
  // cannot find it. The note appears because the pattern has a letter beyond ASCII; "Maier" has
  // none and gets no note.
  expect(await found({ pattern: 'Müller' })).toBe(
    'No match for /Müller/ under W.\nNot searched: files that are not UTF-8 (1).',
  )
  expect(await found({ pattern: 'Maier' })).toBe('No match for /Maier/ under W.')
})

test('a search gives the first of a few files before it has seen the whole folder', async () => {
  const others = Array.from({ length: 2000 }, (_, at) => [`b/${at}.js`, ''])
  write({ 'a.csv': 'needle', ...Object.fromEntries(others) })
  const glob = /csv$/
  // Counting the calls of the glob shows how many files were considered before the first result.
  const seen = vi.spyOn(glob, 'test')
  const guard = new PathGuard({ writableRoots: [thread.workspace], readDenylist: [] })
  // The same fields that searchTool passes, but with a clock that runs each job at once and
  // without a time limit.
  const search = {
    ...{ pattern: /needle/, glob, guard, systemFolders: [] },
    ...{ inTime: <T>(job: () => T) => job(), passedOver: new PassedOver() },
  }
  const first = await filesThatMatch(thread.workspace, search).next()
  expect(first.value).toBe(join(thread.workspace, 'a.csv'))
  // Had the folder been gone through in full first, each of its 2000 scripts would have been
  // tested.
  expect(seen.mock.calls.length).toBeLessThan(2000)
})

test('on a Mac a search downloads nothing from the cloud but a file that it names', async () => {
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  onTestFinished(() => platform.mockRestore())
  write({ 'a.txt': 'needle', 'cloud.txt': 'needle' })
  const found = async (path?: string) => (await use('search', { pattern: 'needle', path })).text
  // Where `find` fails all files are searched, and Linux's does not know the flag.
  expect(await found()).toBe('W/a.txt:1:needle\nW/cloud.txt:1:needle')

  type Done = (error: Error, stdout: string) => void
  // Reports an error and a result together, the path ending in a zero byte, so the test holds only
  // if the output of a failed run is still used.
  const find = (_file: string, args: string[], _options: object, done: Done) =>
    done(new Error('Another file has gone.'), `${args.find(path => path.endsWith('/cloud.txt'))}\0`)
  // The replacement serves one call. It has to be left over for the search of the whole folder, so
  // this also proves that a search for a named file does not ask `find`.
  vi.mocked(execFile).mockImplementationOnce(find as typeof execFile)
  expect(await found('cloud.txt')).toBe('W/cloud.txt:1:needle')
  expect(await found()).toBe(
    'W/a.txt:1:needle\nNot searched: files that are only in the cloud and would have to be downloaded to be read (1).',
  )
})

test('a search that found nothing says when no file had the name, and where words were encoded', async () => {
  write({
    'a.pdf': '%PDF-',
    'b.rtf': '{\\rtf1',
    'c.eml': 'Content-Transfer-Encoding: base64\n\nbmVlZGxl',
    'd.eml': 'Subject: =?utf-8?Q?n=65edle?=',
    'plain.eml': 'Subject: Hay',
    'out/a.md': 'needle',
  })
  const notes = async (glob?: string) =>
    (await use('search', { pattern: 'needle', glob })).text.split('\n').slice(1)
  const skipped = 'folders named out (1)'
  // The four are the PDF, the RTF and the two mails with encoded parts. plain.eml has none and is
  // not counted.
  expect(await notes()).toEqual([`Not searched: encoded words of mails, PDF and RTF files (4), ${skipped}.`])
  expect(await notes('plain.*')).toEqual([`Not searched: ${skipped}.`])
  // out/a.md would fit, but its folder is never entered, so no file is seen to fit.
  expect(await notes('*.md')).toEqual(['No file fits the glob.', `Not searched: ${skipped}.`])
})

test('a search knows the ends of lines, and their beginning, as Windows writes them', async () => {
  // The file starts with a byte order mark, which the decoder drops; otherwise "^N" would miss the
  // first line.
  write({ 'a.csv': '\ufeffNäme;1\r\nb;2\r\n' })
  // Collects the line numbers between the colons of each hit. The carriage return stays part of a
  // line, so "\r$" finds both.
  const hits = async (pattern: string) => (await use('search', { pattern })).text.match(/:\d:/g)
  expect([await hits('^Näme;.$'), await hits('^.;2$'), await hits('\r$')]).toEqual([
    [':1:'],
    [':2:'],
    [':1:', ':2:'],
  ])
})

test.each([
  ['*.md', ['/w/a.md', '/w/docs/a.md'], ['/w/a.mdx', '/w/a_md']],
  ['docs/*.md', ['/w/docs/a.md', '/w/mydocs/a.md'], ['/w/docs/b/a.md']],
  ['./docs/*.md', ['/w/docs/a.md'], ['/w/a.md']],
  ['src/**/?.ts', ['/w/src/a.ts', '/w/src/b/c/a.ts'], ['/w/src/b/ab.ts', '/w/srca.ts']],
  ['*.{ts,m?s}', ['/w/a.ts', '/w/a.mjs'], ['/w/a.js']],
  ['a+(b){c}.txt', ['/w/a+(b){c}.txt'], ['/w/aabc.txt']],
])('the glob %s', (glob, matching, others) => {
  const pattern = globToRegExp(glob)
  // Filtering both lists and comparing with the first catches missing and surplus matches in one
  // go.
  expect([...matching, ...others].filter(path => pattern.test(path))).toEqual(matching)
})
