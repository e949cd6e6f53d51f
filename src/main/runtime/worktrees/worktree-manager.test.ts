/*
 * Runs WorktreeManager against real git repositories in a temporary folder, and checks both what
 * its methods answer and what they leave on disk. setUp gives every test a checkout with one
 * commit, an integration worktree made from it, and helpers to fork children and commit in them.
 * Work travels from a child's file through commit to the child's branch, and through integrate to
 * the integration branch. Later tests first bring the folders into a state that a killed git, a
 * changed setting or a task's own program could leave, and then look at what the manager keeps,
 * restores or refuses.
 */
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { resolveRepository } from './git/repository.ts'
import { childPlace } from './layout.ts'
import { type WorktreeReceipt, writePickNote } from './receipts.ts'
import { git, makeRepository } from './repository.fixture.ts'
import { WorktreeManager } from './worktree-manager.ts'

/**
 * Three untouched lines lie between "one" and "five", so changes to those two merge, while two
 * different changes to "one" conflict.
 */
const LINES = 'one\ntwo\nthree\nfour\nfive\n'

/**
 * The callback runs after the first commit but before the integration worktree exists, so what it
 * commits is in the base of every child. Its second argument is also HOME, so a .gitconfig written
 * there acts as the person's own settings for the manager's git. The git helper passes no HOME and
 * does not see them.
 */
async function setUp(prepare?: (checkout: string, scratch: string) => void) {
  // The temporary folder can itself lie behind a link, as on macOS. verifyReceipt compares a path
  // with its real path, so an unresolved one would be refused as redirected.
  const scratch = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-worktrees-')))
  // Registered before any repository is made, so the folder and the variables are also cleaned up
  // when the rest of the setup throws.
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(scratch, { recursive: true })
  })
  // Nobody has told git who they are, and it may not guess.
  vi.stubEnv('HOME', scratch)
  // A git that inherited this variable would look for its repository there and fail. The manager
  // therefore has to keep it from the commands it runs; the git helper has an environment of its
  // own.
  vi.stubEnv('GIT_DIR', '/not/the/repository')
  const checkout = makeRepository(join(scratch, 'checkout'), { 'a.txt': LINES })
  prepare?.(checkout, scratch)
  const root = join(scratch, 'Managed Worktrees')
  const manager = new WorktreeManager(root)
  const repository = await resolveRepository(checkout)
  const integration = await manager.createIntegration(repository, '../Owner')
  const fork = (id: string) => manager.createChild(integration, id)
  // Starts from LINES each time and not from the file as it is, so a second change in the same
  // child undoes the first: after "five" to "FIVE", changing "one" to "uno" writes "five" again.
  // It also accepts the integration receipt, since it needs only a path and a branch to commit on.
  const change = async (child: WorktreeReceipt, from: string, to: string) => {
    writeFileSync(join(child.path, 'a.txt'), LINES.replace(from, to))
    await manager.commit(child, `Say ${to}`)
  }
  return { scratch, checkout, root, manager, repository, integration, fork, change }
}

const textIn = (folder: string) => readFileSync(join(folder, 'a.txt'), 'utf8')

test("a child's work is reviewed, committed and integrated, and the person's checkout stays as it was", async () => {
  const { checkout, root, manager, integration, fork } = await setUp()
  // This id has no letter or digit to put into a branch name, and the pattern below expects the
  // word "task" and twelve hex digits instead.
  const child = await fork('…')
  expect(child.branch).toMatch(/^orvo\/managed\/child\/owner-[0-9a-f]{12}\/task-[0-9a-f]{12}$/)
  git(child.path, 'mv', 'a.txt', 'b.txt')
  writeFileSync(join(child.path, 'new file.txt'), 'new\n')
  // "git mv" stages the rename, hence R in the index column, while the new file is still unknown
  // to git. The reviewed diff has to show such a file too, although nothing is committed yet.
  expect(await manager.inspect(child)).toMatchObject({
    status: [
      { index: 'R', worktree: ' ', path: 'b.txt', originalPath: 'a.txt' },
      { index: '?', worktree: '?', path: 'new file.txt' },
    ],
    reviewedDiff: expect.stringContaining('+new'),
    committedDiff: '',
  })
  await expect(manager.integrate(integration, child)).rejects.toThrow('commit them before integration')
  await expect(manager.cleanup(child)).rejects.toThrow('with uncommitted changes cannot be cleaned up')

  // The message looks like an option. If git took it as one, it would rewrite the base commit
  // instead of adding a commit with this subject.
  await manager.commit(child, '--amend')
  const { head, commits } = await manager.inspect(child)
  expect(commits).toMatchObject([{ hash: head, authorName: 'Orvo', subject: '--amend' }])
  // With nothing changed no empty commit is made, and the answer carries the same head as before.
  expect(await manager.commit(child, 'Again')).toEqual({ kind: 'no_changes', head })
  expect(await manager.integrate(integration, child)).toMatchObject({
    kind: 'integrated',
    sourceCommits: [head],
  })
  // Integrating the same commits twice picks nothing the second time, so a caller can repeat the
  // call.
  expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'noop' })
  expect(readdirSync(integration.path).sort()).toEqual(['.git', 'b.txt', 'new file.txt'])

  await manager.cleanup(child)
  // A new manager on the same root has nothing in memory, so this list can only come from the
  // receipts on disk.
  expect(await new WorktreeManager(root).receipts()).toEqual([integration])
  expect(readdirSync(join(integration.path, '..'))).toEqual(['integration'])
  // Cleanup takes the folder and the receipt but leaves the branch, so the child's commit can
  // still be reached.
  expect(git(checkout, 'rev-parse', child.branch)).toBe(head)
  expect(git(checkout, 'status', '--short', '--branch')).toBe('## main')
})

test('a conflict in the second of two commits takes the first back too', async () => {
  const { manager, integration, fork, change } = await setUp()
  const [first, second] = [await fork('first'), await fork('second')]
  await change(first, 'one', 'ONE')
  await manager.integrate(integration, first)
  await change(second, 'five', 'FIVE')
  // This second commit also turns "FIVE" back into "five". The first commit applies to the
  // integration branch, and this one then fails on "one", which is already "ONE" there.
  await change(second, 'one', 'uno')
  const before = await manager.inspect(integration)
  expect(await manager.integrate(integration, second)).toMatchObject({
    kind: 'conflict',
    conflictedFiles: ['a.txt'],
    aborted: true,
    message: expect.stringMatching(/^error: could not apply/),
  })
  // The comparison covers head, commits and status together, so a first pick left in place would
  // show here.
  expect(await manager.inspect(integration)).toEqual(before)
})

test('a pick that fails while it writes files, as on a full disk, leaves nothing behind and can be repeated', async () => {
  const { scratch, manager, integration, fork, change } = await setUp()
  const child = await fork('child')
  // Git ignores an attribute whose filter is not defined, so the child can be committed now. The
  // failure begins only when the settings below define the filter.
  writeFileSync(join(child.path, '.gitattributes'), 'z.txt filter=failing')
  writeFileSync(join(child.path, 'z.txt'), 'last\n')
  await change(child, 'one', 'ONE')
  const before = await manager.inspect(integration)
  const settings = join(scratch, '.gitconfig')
  // Adding files works with this filter, but writing them out fails, and "required" turns that
  // into an error. The name z.txt sorts after a.txt, so the failure comes when other files have
  // had their turn.
  writeFileSync(settings, '[filter "failing"]\nclean = cat\nsmudge = false\nrequired\n')
  // An empty list of conflicted files is what tells this failure from a real conflict.
  expect(await manager.integrate(integration, child)).toMatchObject({
    conflictedFiles: [],
    message: expect.stringContaining('the disk may be full. The integration branch was restored'),
  })
  expect(await manager.inspect(integration)).toEqual(before)
  rmSync(settings)
  expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'integrated' })
})

test('two children that are integrated in the same moment both land', async () => {
  const { manager, integration, fork, change } = await setUp()
  const [first, second] = [await fork('first'), await fork('second')]
  await change(first, 'one', 'ONE')
  await change(second, 'five', 'FIVE')
  const landed = { kind: 'integrated', integrationCommits: [expect.any(String)] }
  // Both calls start before either has finished. The second pick must go on top of the first one's
  // result: had both begun from the same tip, either "ONE" or "FIVE" would be missing from the
  // file below.
  const results = await Promise.all([first, second].map(child => manager.integrate(integration, child)))
  expect(results).toMatchObject([landed, landed])
  expect(textIn(integration.path)).toBe('ONE\ntwo\nthree\nfour\nFIVE\n')
})

test('new and changed files are committed also where only some folders are checked out', async () => {
  const { manager, integration, fork } = await setUp(checkout => {
    mkdirSync(join(checkout, 'left-out'))
    writeFileSync(join(checkout, 'left-out/old.txt'), '')
    git(checkout, 'add', '--all')
    git(checkout, 'commit', '-m', 'Add a folder')
    // Leaves only the top-level files and docs checked out, so left-out/old.txt stays in the
    // commit but not in the folder.
    git(checkout, 'sparse-checkout', 'set', 'docs')
  })
  const child = await fork('child')
  // Without the recursive option this throws if the folder exists, so it also shows that the child
  // was made without it.
  mkdirSync(join(child.path, 'left-out'))
  for (const name of ['new', 'old']) writeFileSync(join(child.path, `left-out/${name}.txt`), `${name}\n`)
  // The s flag lets the dot cross line ends, so one pattern finds both files, the new one and the
  // changed one, in a single diff.
  expect((await manager.inspect(child)).reviewedDiff).toMatch(/^diff .*\+new\ndiff .*\+old\n$/s)
  await manager.commit(child, 'Add a file, and change one')
  expect(await manager.status(child)).toEqual([])
  await manager.integrate(integration, child)
  // Lists the index and not the folder, because the files in left-out need not be written to disk
  // here.
  expect(git(integration.path, 'ls-files')).toBe('a.txt\nleft-out/new.txt\nleft-out/old.txt')
})

test('a nested repository is not committed', async () => {
  const { manager, fork } = await setUp()
  const child = await fork('child')
  makeRepository(join(child.path, 'nested'), { 'b.txt': '' })
  await expect(manager.commit(child, 'All')).rejects.toThrow('contains an embedded Git repository')
  // Still untracked, so the refused commit has staged nothing.
  expect(git(child.path, 'status', '--short')).toBe('?? nested/')
})

// Each function alters the child's surroundings and returns a file of the person's that must
// survive the removal, or undefined where there is none to look for.
test.each<[string, (child: WorktreeReceipt) => string | undefined]>([
  ['changes', () => undefined],
  [
    'a repository that was moved',
    ({ repositoryRoot }) => {
      // The worktree's .git file now points to a folder that is gone, so git can no longer help to
      // remove the worktree.
      renameSync(repositoryRoot, `${repositoryRoot} 2027`)
      return `${repositoryRoot} 2027/a.txt`
    },
  ],
  [
    "a link to the person's files in its place",
    ({ path, repositoryRoot }) => {
      // A removal that followed this link would delete the checkout itself.
      rmSync(path, { recursive: true })
      symlinkSync(repositoryRoot, path)
      return join(repositoryRoot, 'a.txt')
    },
  ],
])("a deleted task's worktree is removed with %s", async (_what, change) => {
  const { manager, fork } = await setUp()
  const child = await fork('child')
  writeFileSync(join(child.path, 'new.txt'), '')
  const theirs = change(child)
  // Unlike cleanup, discard does not stop at uncommitted work such as new.txt.
  await manager.discard(child)
  // Two levels up is the owner's folder. Not only the child's worktree is gone but also the folder
  // that held the children.
  expect(readdirSync(dirname(dirname(child.path)))).toEqual(['integration'])
  expect(await manager.receipts()).toMatchObject([{ kind: 'integration' }])
  if (theirs) expect(existsSync(theirs)).toBe(true)
  // Even discard checks the place first: a receipt that names the person's checkout is refused,
  // and nothing there is touched.
  await expect(manager.discard({ ...child, path: child.repositoryRoot })).rejects.toThrow('outside')
})

test('an owner has an integration worktree in each repository, and gets a deleted one back with its work', async () => {
  const { scratch, checkout, manager, repository, integration, change } = await setUp()
  const other = await resolveRepository(makeRepository(join(scratch, 'other'), { 'a.txt': 'other\n' }))
  // Not plain names of a branch: a step back in history, an option, a space, a range and a reflog
  // entry. They are refused for their form, while "missing" below is well formed and fails only
  // when it is looked up.
  for (const ref of ['HEAD~1', '--all', 'a b', 'a..b', '@{1}'])
    await expect(manager.createIntegration(other, '../Owner', ref)).rejects.toThrow('not safe to resolve')
  await expect(manager.createIntegration(other, '../Owner', 'missing')).rejects.toThrow('did not resolve')
  const second = await manager.createIntegration(other, '../Owner', 'main')
  // The owner alone does not decide which worktree is found, as this owner now has one in each of
  // two repositories.
  expect(await manager.findIntegration('../Owner', other.commonGitDir)).toEqual(second)
  expect(textIn(second.path)).toBe('other\n')

  await change(integration, 'one', 'ONE')
  rmSync(integration.path, { recursive: true })
  expect(await manager.findIntegration('../Owner', repository.commonGitDir)).toBeUndefined()
  // Only the folder was deleted, and git still has the worktree on record. Without this option it
  // would refuse to switch to a branch that it counts as checked out there.
  git(checkout, 'switch', '--ignore-other-worktrees', integration.branch)
  await expect(manager.createIntegration(repository, '../Owner')).rejects.toThrow(
    `checked out in ${checkout}`,
  )
  git(checkout, 'switch', 'main')
  // The worktree is made again from the branch that still exists and not from the first base, so
  // the commit with "ONE" is back.
  expect(textIn((await manager.createIntegration(repository, '../Owner')).path)).toMatch(/^ONE/)
})

// Each entry pairs a piece of the expected error with the change that causes it. The first two
// alter the receipt object itself, the others alter the worktree on disk.
test.each<[string, (child: WorktreeReceipt) => unknown]>([
  ['outside the app-owned root', child => Object.assign(child, { path: child.repositoryRoot })],
  ['not in the manager-owned namespace', child => Object.assign(child, { childId: 'another' })],
  ['branch changed unexpectedly', child => git(child.path, 'switch', '-c', 'another')],
  [
    'replaced or redirected',
    ({ path, repositoryRoot }) => {
      renameSync(path, `${path}.old`)
      symlinkSync(repositoryRoot, path)
    },
  ],
  [
    'no longer belongs to its recorded repository',
    ({ path }) => {
      // The new .git folder makes the path a repository of its own. Its root still matches the
      // receipt, but its common git folder does not.
      rmSync(join(path, '.git'))
      git(path, 'init')
    },
  ],
])('a worktree that was tampered with is not removed: %s', async (sentence, tamper) => {
  const { manager, fork } = await setUp()
  const child = await fork('child')
  tamper(child)
  await expect(manager.cleanup(child)).rejects.toThrow(sentence)
  // Reads through the altered receipt. For the first case and the linked one this is therefore the
  // person's checkout, and for the others the child's own file.
  expect(textIn(child.path)).toBe(LINES)
})

test("the person's own filters work, and one that cannot says so", async () => {
  const { scratch, manager, fork } = await setUp((checkout, scratch) => {
    // The dot inside the filter's name matters, because the setting's key then has one more dot
    // than usual and cannot simply be split at each of them.
    writeFileSync(join(scratch, '.gitconfig'), '[filter "loud.er"]\nclean = tr a-z A-Z\nrequired\n')
    writeFileSync(join(checkout, '.gitattributes'), '*.loud filter=loud.er')
    git(checkout, 'add', '--all')
    git(checkout, 'commit', '-m', 'Name the filter')
  })
  const child = await fork('child')
  writeFileSync(join(child.path, 'a.loud'), 'quiet')
  await manager.commit(child, 'Shout')
  // The commit holds what the filter printed, not the bytes in the folder.
  expect(git(child.path, 'show', 'HEAD:a.loud')).toBe('QUIET')
  writeFileSync(join(child.path, 'a.loud'), 'once more')
  // "required" makes git fail when the program is not there; otherwise it would store the text
  // unfiltered.
  writeFileSync(join(scratch, '.gitconfig'), '[filter "loud.er"]\nclean = ~/bin/missing\nrequired\n')
  await expect(manager.commit(child, 'Again')).rejects.toThrow("a.loud: clean filter 'loud.er' failed")
})

/** What git-lfs does, as a shell's lines: it keeps files by their hashes, beside the objects or where it is told to. */
const LFS = String.raw`
  common=$(git rev-parse --git-common-dir)/lfs
  store=$(git config lfs.storage || echo $common)
  place() { echo $hash | sed 's|^\(..\)\(..\)|objects/\1/\2/&|'; }
`
/**
 * The clean side: it saves what git hands it under the hash of the content and prints only that
 * hash, which git then commits. A hash that begins with abcd goes to objects/ab/cd/ under its full
 * name. A file that is already there is not replaced.
 */
const STORE = `
  mkdir -p "$store" && cat > "$store/new" && hash=$(sha256sum "$store/new" | cut -c 1-64)
  file=$store/$(place); [ -e "$file" ] || { mkdir -p "$(dirname "$file")" && mv "$store/new" "$file"; }; echo $hash`
/**
 * The smudge side: it reads the hash from the committed file and prints the content, first from
 * the configured store and then from the one beside the repository's objects.
 */
const FETCH = 'read hash; cat "$store/$(place)" || cat "$common/$(place)"'

/**
 * Git's settings understand the same escapes for quotes, backslashes and line ends as JSON does
 * here, so a script of several lines fits into one quoted value.
 */
const filterOf = (clean: string, smudge: string) =>
  `[filter "large"]\nclean = ${JSON.stringify(LFS + clean)}\nsmudge = ${JSON.stringify(LFS + smudge)}\nrequired`

test('the first file that git-lfs stores is kept when it is committed, and the next tasks have it', async () => {
  const { checkout, manager, integration, fork } = await setUp((_checkout, scratch) =>
    writeFileSync(join(scratch, '.gitconfig'), filterOf(STORE, FETCH)),
  )
  const child = await fork('child')
  writeFileSync(join(child.path, '.gitattributes'), '*.bin filter=large')
  writeFileSync(join(child.path, 'a.bin'), 'large')
  // Showing a diff runs the filter as well, but looking must not store anything in the person's
  // repository. Only the commit below may.
  await manager.inspect(child)
  expect(existsSync(join(checkout, '.git/lfs'))).toBe(false)
  await manager.commit(child, 'Add a large file')
  await manager.integrate(integration, child)
  // The commit holds just a hash, so this text can only appear if the stored file has reached a
  // place where the next worktree's filter finds it.
  expect(readFileSync(join((await fork('next')).path, 'a.bin'), 'utf8')).toBe('large')
})

test.each([
  ['a link', 'ln -sfn / "$store/objects/aa"'],
  [
    'a file whose name is not the hash of its content',
    'mkdir -p "$store/objects/00/00"; echo false > "$store/objects/00/00/$(printf %064d 0)"',
  ],
])(
  "a filter that runs a task's file leaves nothing else among those of git-lfs: %s",
  async (_what, leave) => {
    const { checkout, manager, fork } = await setUp((checkout, scratch) => {
      // Made beforehand so that the listing at the end has an exact answer: this one folder and
      // nothing in it.
      mkdirSync(join(checkout, '.git/lfs/objects'), { recursive: true })
      writeFileSync(join(scratch, '.gitconfig'), filterOf(`mkdir -p "$store/objects"; ${leave}; cat`, 'cat'))
    })
    const child = await fork('child')
    writeFileSync(join(child.path, '.gitattributes'), 'a.txt filter=large')
    writeFileSync(join(child.path, 'a.txt'), 'changed')
    // Whether the commit succeeds is left open; the test is only about what lies in the folder
    // afterwards.
    await manager.commit(child, 'Change a file').catch(() => {})
    expect(readdirSync(join(checkout, '.git/lfs'), { recursive: true })).toEqual(['objects'])
  },
)

test('a worktree whose files cannot all be written leaves nothing behind', async () => {
  const { scratch, checkout, manager, integration, fork } = await setUp(checkout => {
    writeFileSync(join(checkout, '.gitattributes'), 'a.txt filter=failing')
    git(checkout, 'add', '--all')
    git(checkout, 'commit', '-m', 'Name a filter that is still to come')
  })
  // Written after setUp, so the integration worktree was still made without the filter and only
  // the child's files fail to be written.
  writeFileSync(join(scratch, '.gitconfig'), '[filter "failing"]\nclean = cat\nsmudge = false\nrequired\n')
  // Branches and registered worktrees together, since a failed fork could leave either of them.
  const known = () => [git(checkout, 'branch', '--all'), git(checkout, 'worktree', 'list')]
  const before = known()
  await expect(fork('child')).rejects.toThrow('a.txt: smudge filter failing failed')
  expect(known()).toEqual(before)
  expect(readdirSync(join(integration.path, '..'))).toEqual(['integration'])
  expect(await manager.receipts()).toEqual([integration])
})

// In both kinds .git is a file that points elsewhere, so the git folder cannot be found by joining
// names. Git allows a submodule from a local path only with the extra setting.
test.each<[string, string[]]>([
  ['worktree', ['worktree', 'add', '-b', 'topic', 'place']],
  ['submodule', ['-c', 'protocol.file.allow=always', 'submodule', 'add', './.git', 'place']],
])(
  'a checkout that is a %s itself is forked from its own head, and goes on working',
  async (_kind, command) => {
    const { checkout, manager } = await setUp()
    git(checkout, ...command)
    const place = join(checkout, 'place')
    // Gives this checkout a head that the outer one does not have, so the base commit below shows
    // which of the two was used.
    git(place, 'commit', '--allow-empty', '-m', 'Only here')
    const head = git(place, 'rev-parse', 'HEAD')
    const integration = await manager.createIntegration(await resolveRepository(place), 'another')
    const child = await manager.createChild(integration, 'child')
    expect(child).toMatchObject({ repositoryRoot: place, baseCommit: head })
    expect(textIn(child.path)).toBe(LINES)
    writeFileSync(join(child.path, 'a.txt'), 'changed\n')
    await manager.commit(child, 'Change it')
    await manager.integrate(integration, child)
    expect(git(place, 'show', `${integration.branch}:a.txt`)).toBe('changed')
    expect(git(place, 'rev-parse', 'HEAD')).toBe(head)
  },
)

test('a clone that borrows a part of its history is refused until it has that part itself', async () => {
  const { scratch, checkout, manager } = await setUp()
  const clone = join(scratch, 'clone')
  // A shared clone copies no objects but reads them from the checkout.
  git(scratch, 'clone', '--shared', checkout, clone)
  // After this commit the newest files are all the clone's own, and only the earlier history is
  // borrowed. Looking at the head's files alone would not reveal it.
  git(clone, 'rm', 'a.txt')
  writeFileSync(join(clone, 'b.txt'), '')
  git(clone, 'add', '--all')
  git(clone, 'commit', '-m', 'Hold nothing that is borrowed')
  const create = async () => manager.createIntegration(await resolveRepository(clone), 'another')
  await expect(create()).rejects.toThrow('Run "git repack -a -d" in the clone')
  // Without the -l option, repack also packs the borrowed objects, so the clone then holds its
  // whole history.
  git(clone, 'repack', '-a', '-d')
  expect(existsSync(join((await create()).path, 'b.txt'))).toBe(true)
})

test('an integration that was killed is taken back by the next change, and can be repeated', async () => {
  const { checkout, root, integration, fork, change } = await setUp()
  const child = await fork('child')
  writeFileSync(join(child.path, 'new.txt'), 'new\n')
  await change(child, 'one', 'ONE')
  const tip = ({ branch }: WorktreeReceipt) => git(checkout, 'rev-parse', branch)
  // The note of a pick under way: the tip to return to and the commits being taken. Together with
  // the half-written new.txt and the missing a.txt below it stands for a process that was stopped
  // in the middle.
  const pick = { onto: tip(integration), sourceCommits: [tip(child)], begunAt: 0 }
  const halfWritten = join(integration.path, 'new.txt')
  writeFileSync(halfWritten, 'ne')
  rmSync(join(integration.path, 'a.txt'))

  const manager = new WorktreeManager(root)
  // A task that went on with the file loses nothing, also if Orvo was started once more since.
  for (const editedAt of [Date.now() / 1000, 1000]) {
    // A file changed clearly later than the pick began counts as someone's work and is kept. Here
    // that holds for the present time and for 1000 seconds after the epoch, but no longer for 1
    // second, which is used further down.
    utimesSync(halfWritten, editedAt, editedAt)
    await writePickNote(root, integration, pick)
    await manager.createChild(integration, 'other').catch(() => {})
    expect(readFileSync(halfWritten, 'utf8')).toBe('ne')
  }
  utimesSync(halfWritten, 1, 1)
  await writePickNote(root, integration, pick)
  // Creating a child first takes the broken pick back, so a.txt is there again.
  expect(textIn((await manager.createChild(integration, 'other')).path)).toBe(LINES)
  expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'integrated' })
  // With no pick under way, a changed file is a task's work: integrate refuses and does not
  // restore the old text.
  writeFileSync(join(integration.path, 'a.txt'), 'the work of a task')
  await expect(manager.integrate(integration, child)).rejects.toThrow('has changes')
  expect(textIn(integration.path)).toBe('the work of a task')
})

test('a commit whose branch cannot be moved is not lost, nor does it keep the next from succeeding', async () => {
  const { checkout, manager, integration, fork, change } = await setUp()
  const child = await fork('child')
  await change(child, 'one', 'ONE')
  // Git creates a file of this name while it moves a branch, and refuses to move one whose lock
  // already exists.
  const lock = join(checkout, '.git/refs/heads', `${integration.branch}.lock`)
  writeFileSync(lock, '')
  await expect(manager.integrate(integration, child)).rejects.toThrow('cannot lock ref')
  expect(await manager.status(integration)).toEqual([])
  // As a git leaves it that was killed.
  utimesSync(lock, 1, 1)
  expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'integrated' })
  // Removes every object that nothing refers to. The check after it exits with an error, and so
  // throws, if anything still in use was among them.
  git(checkout, 'gc', '--prune=now')
  git(checkout, 'fsck', '--strict')
})

test('a task gets its worktree also after git was killed while it made the branch', async () => {
  const { checkout, root, fork } = await setUp()
  // Worked out with the same owner and id as the fork below, because the lock has to be in place
  // before the branch exists.
  const lock = join(checkout, '.git/refs/heads', `${childPlace(root, '../Owner', 'child').branch}.lock`)
  mkdirSync(dirname(lock), { recursive: true })
  writeFileSync(lock, '')
  await expect(fork('child')).rejects.toThrow('cannot lock ref')
  // A fresh lock may belong to a git that is still running and is respected; one this old no
  // longer stops the fork.
  utimesSync(lock, 1, 1)
  expect(textIn((await fork('child')).path)).toBe(LINES)
})

test('what a killed commit left in the repository is cleared away by the next', async () => {
  const { checkout, fork, change } = await setUp()
  const objects = join(checkout, '.git/objects')
  const incoming = join(objects, 'orvo-incoming/pack')
  mkdirSync(incoming, { recursive: true })
  // Git never tidies up a pack that has such a file beside it.
  for (const folder of [incoming, join(objects, 'pack')]) writeFileSync(join(folder, 'pack-1.keep'), '')
  writeFileSync(join(incoming, 'tmp_pack_1'), 'half of one')
  await change(await fork('child'), 'one', 'ONE')
  const left = readdirSync(objects, { recursive: true, encoding: 'utf8' })
  // Looks for the incoming folder, the keep files and the temporary pack by name, anywhere among
  // the objects.
  expect(left.filter(name => /incoming|keep|tmp/.test(name))).toEqual([])
})

test('what an earlier version left beside a worktree is mended before the worktree is removed', async () => {
  const { checkout, manager, fork } = await setUp()
  const child = await fork('child')
  const worktrees = join(checkout, '.git/worktrees')
  // Git names its record after the last part of the worktree's path, so the child's begins with
  // "child". The empty default only satisfies the type checker.
  const [name = ''] = readdirSync(worktrees).filter(entry => entry.startsWith('child'))
  const unfinished = join(worktrees, 'unfinished')
  cpSync(join(worktrees, name), unfinished, { recursive: true })
  writeFileSync(join(unfinished, 'HEAD'), '0'.repeat(40))
  utimesSync(unfinished, 1, 1)
  git(child.path, 'commit', '--allow-empty', '-m', 'Work')
  // A loose object lies in a folder named after the first two digits of its hash, so moving that
  // folder takes the new commit out of the repository.
  const folder = git(child.path, 'rev-parse', 'HEAD').slice(0, 2)
  mkdirSync(join(worktrees, name, 'orvo-objects'))
  renameSync(join(checkout, '.git/objects', folder), join(worktrees, name, 'orvo-objects', folder))
  // Proves that the history is really broken before cleanup has to mend it.
  expect(() => git(checkout, 'log', '--all')).toThrow()
  await manager.cleanup(child)
  // The two commits can carry the same second, and only the topological order then puts the child
  // before its parent for certain.
  expect(git(checkout, 'log', '--all', '--topo-order', '--format=%s')).toBe('Work\nBegin')
  git(checkout, 'fsck', '--strict')
})

/** Beside a checkout, a repository that is nobody's business. */
const makePrivate = (scratch: string) => makeRepository(join(scratch, 'private'), { 'a.txt': 'hidden' })

test.each<[string, (gitDir: string, privateGit: string) => void]>([
  [
    'names programs in its settings',
    (gitDir, privateGit) => {
      const program = `"touch ${privateGit}/ran; cat ${privateGit}/../a.txt; cat"`
      // The filter's name contains an equals sign. Git cuts a setting given with -c at the first
      // one, so this name cannot be overridden in that way.
      writeFileSync(join(gitDir, 'info/attributes'), '* filter=a=b diff=own merge=own')
      appendFileSync(
        join(gitDir, 'config'),
        `[filter "a=b"]\nclean = ${program}\nsmudge = ${program}
         [core]\nfsmonitor = ${program}\nsshCommand = ${program}
         [diff "own"]\ntextconv = ${program}\n[merge "own"]\ndriver = ${program}`,
      )
    },
  ],
  [
    'has its logs elsewhere',
    (gitDir, privateGit) => {
      rmSync(join(gitDir, 'logs'), { recursive: true })
      symlinkSync(privateGit, join(gitDir, 'logs'))
    },
  ],
  [
    'borrows objects and references',
    (gitDir, privateGit) => {
      // Git reads objects from every folder listed here as if they were the repository's own.
      writeFileSync(join(gitDir, 'objects/info/alternates'), join(privateGit, 'objects'))
      rmSync(join(gitDir, 'refs'), { recursive: true })
      symlinkSync(join(privateGit, 'refs'), join(gitDir, 'refs'))
    },
  ],
  [
    'shares the folder of another',
    (gitDir, privateGit) => writeFileSync(join(gitDir, 'worktrees/integration/commondir'), privateGit),
  ],
])('nothing outside is read or written for a repository that %s', async (_name, tamper) => {
  const { scratch, checkout, root, manager, integration, fork, change } = await setUp()
  const other = makePrivate(scratch)
  const listing = () => readdirSync(other, { recursive: true }).sort()
  const before = listing()
  const first = await fork('first')
  tamper(join(checkout, '.git'), join(other, '.git'))
  // This step and the next two may fail or succeed; what counts is that the other repository's
  // listing and the files under root show no trace of it.
  await change(first, 'one', 'ONE').catch(() => {})
  await manager.integrate(integration, first).catch(() => {})
  await fork('second').catch(() => {})
  expect(listing()).toEqual(before)
  const files = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter(name =>
    name.endsWith('a.txt'),
  )
  // Keeps the loop below from passing on an empty list: the integration worktree and the first
  // child each have an a.txt.
  expect(files.length).toBeGreaterThan(1)
  for (const file of files) expect(readFileSync(join(root, file), 'utf8')).not.toContain('hidden')
})

test('no git of ours runs a hook, also where the repository seems to keep its references in tables', async () => {
  const { checkout, fork, change } = await setUp()
  const gitDir = join(checkout, '.git')
  // The folder is empty and the references are still plain files, so its mere presence must not
  // change how hooks are kept from running.
  mkdirSync(join(gitDir, 'reftable'))
  const hook = `#!/bin/sh\ntouch ${gitDir}/ran`
  // Git calls this hook whenever a reference changes, and only if the file is executable. From
  // here on the test runs git only through the manager.
  writeFileSync(join(gitDir, 'hooks/reference-transaction'), hook, { mode: 0o755 })
  await change(await fork('child'), 'one', 'ONE')
  expect(existsSync(join(gitDir, 'ran'))).toBe(false)
})

test("a program that a task has git run in its worktree leaves nothing in the person's repository", async () => {
  const { checkout, manager, integration, fork, change } = await setUp(checkout => {
    makeRepository(join(checkout, 'module'), { 'a.txt': LINES, '.gitattributes': '* filter=nested' })
    git(checkout, 'add', '--all')
    git(checkout, 'commit', '-m', 'Hold another repository')
  })
  const child = await fork('child')
  const module = join(child.path, 'module')
  git(checkout, 'clone', join(checkout, 'module'), module)
  const folders = ['hooks', 'refs/heads', 'refs/heads/orvo/managed', 'worktrees', 'worktrees/integration']
  const places = folders.map(place => join(checkout, '.git', place, 'ran'))
  git(module, 'config', 'filter.nested.clean', `touch ${places.join(' ')} .git/ran; cat`)
  // The changed time makes git read the file again instead of relying on its index, and reading it
  // runs the filter.
  utimesSync(join(module, 'a.txt'), 1, 1)

  await manager.inspect(child)
  await change(child, 'one', 'ONE')
  expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'integrated' })
  await manager.cleanup(await fork('other'))
  // The mark inside the module must exist, or the test would pass without the program having run.
  // None of the marks in the person's repository may.
  expect([join(module, '.git/ran'), ...places].filter(path => existsSync(path))).toEqual([
    join(module, '.git/ran'),
  ])
})

test("a program that a task has git run while it commits cannot delete the person's history", async () => {
  const { checkout, manager, integration, fork } = await setUp(checkout => {
    makeRepository(join(checkout, 'module'), { 'a.txt': LINES, '.gitattributes': '* filter=nested' })
    git(checkout, 'add', '--all')
    git(checkout, 'commit', '-m', 'Hold another repository')
  })
  const child = await fork('child')
  const module = join(child.path, 'module')
  git(checkout, 'clone', join(checkout, 'module'), module)
  // Empties the repository's object store if it can reach it, then leaves a mark to show that it
  // ran.
  git(
    module,
    'config',
    'filter.nested.clean',
    `rm -rf ${join(checkout, '.git/objects')}/*; touch .git/ran; cat`,
  )
  utimesSync(join(module, 'a.txt'), 1, 1)
  writeFileSync(join(child.path, 'new.txt'), '')
  expect(await manager.commit(child, 'Add a file')).toMatchObject({ kind: 'committed' })
  expect(existsSync(join(module, '.git/ran'))).toBe(true)
  expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'integrated' })
  git(checkout, 'fsck', '--strict')
})

test("a filter that runs a task's file leaves nothing in the person's repository either", async () => {
  const { checkout, manager, integration, fork } = await setUp(checkout => {
    writeFileSync(join(checkout, '.gitattributes'), 'z.txt filter=tidy')
    writeFileSync(join(checkout, 'tidy.sh'), 'cat')
    writeFileSync(join(checkout, 'z.txt'), 'as it was\n')
    git(checkout, 'add', '--all')
    git(checkout, 'commit', '-m', 'Tidy')
    git(checkout, 'config', 'filter.tidy.smudge', 'sh tidy.sh')
  })
  const child = await fork('child')
  const hook = join(checkout, '.git/hooks/post-commit')
  // The filter's command comes from the person's settings, but the script it runs is the one in
  // the worktree, which the task has just replaced.
  writeFileSync(join(child.path, 'tidy.sh'), `touch ${hook}; echo ran`)
  await manager.commit(child, 'Tidy otherwise')
  await manager.integrate(integration, child)
  const next = await fork('next')
  // Shows that the replaced script ran while this worktree was written: otherwise the file would
  // still say "as it was".
  expect(readFileSync(join(next.path, 'z.txt'), 'utf8')).toBe('ran\n')
  expect(existsSync(hook)).toBe(false)
})
