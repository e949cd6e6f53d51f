/*
 * Runs real commands through spawnSandboxed and judges by their output, their end and the files
 * left on disk what they could reach. One temporary tree is made for all tests: a workspace with
 * files that must stay closed, and a file beside it that must stay out of reach. Tests that need
 * other surroundings make a project folder of their own and pass it as both working folder and
 * writable root. Two tests build the program from a policy themselves, to set what it is for or to
 * step in between check and start. The large group runs on Linux alone; the tests after it also
 * run elsewhere.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, createServer as createSocketServer, type ListenOptions } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { ProcessGroupRegistry } from '../../node/process-groups.ts'
import { policyOf } from '../../node/sandbox/policy.ts'
import { sandboxedProgram } from '../../node/sandbox/sandboxed-program.ts'
import { withScratchFolder } from '../../node/sandbox/scratch-folder.ts'
import { makeOutputPipes } from './process/output-pipes.ts'
import { runProcess } from './process/run-process.ts'
import { type SpawnRequest, spawnSandboxed } from './spawn.ts'

/**
 * Permission bits do not stop root, so one expected complaint differs for it and the test with a
 * folder that cannot be listed is skipped.
 */
const isRoot = process.getuid?.() === 0
/** The call that reads the kernel's keyring. */
const KEYCTL = process.arch === 'arm64' ? 219 : 250

/** What programs say of a credential, and of a `.env`. */
const CLOSED = /Permission denied|No such device/g

/**
 * The name ends in .pem like the keys that are closed, yet programs need this file for their
 * connections, so it has to stay readable.
 */
const CERTIFICATES = '.venv/lib/site-packages/certifi/cacert.pem'

let base: string
let workspace: string
let outside: string
let runtime: string
let registry: ProcessGroupRegistry

beforeAll(() => {
  base = mkdtempSync(join(tmpdir(), 'orvo-spawn-'))
  workspace = join(base, 'w')
  outside = join(base, 'o')
  runtime = join(base, 'runtime')
  registry = new ProcessGroupRegistry(runtime)
  mkdirSync(join(workspace, 'sub'), { recursive: true })
  mkdirSync(join(workspace, 'ud'))
  mkdirSync(join(workspace, 'app/state/closed/again/closed'), { recursive: true })
  // The last entry lands beside the workspace, not in it: it is the file that no command may
  // reach. One word fills them all, so a leak shows in the output.
  for (const file of ['.env', 'sub/server.pem', 'ud/app.sqlite', 'app/state/closed/log', '../o']) {
    writeFileSync(join(workspace, file), 'hidden')
  }
  symlinkSync(outside, join(workspace, 'way-out'))
  mkdirSync(join(workspace, CERTIFICATES, '..'), { recursive: true })
  writeFileSync(join(workspace, CERTIFICATES), 'public\n')
})
afterAll(() => {
  // One test leaves a folder with mode 0o111, which its owner cannot list. Without the rights
  // given back first, the removal would fail on it.
  execFileSync('chmod', ['-R', 'u+rwx', base])
  rmSync(base, { recursive: true, force: true })
})

/** With a `.env` that git keeps and one that it does not. The other branch has changed the template. */
const WEB_PROJECT = `git init -qb main; git config user.name a; git config user.email a
  printf 'keys\\n.env.local\\n' > .gitignore
  echo A= > .env.local.example; echo A=hidden | tee .env > .env.local; touch -d @1 .env
  git add .env .env.local.example .gitignore; git commit -qm a; git branch feature
  echo B= >> .env.local.example; git commit -qam b; git checkout -q feature`

/**
 * The denied paths lie in the shared workspace whatever folder is given. One of them lies within
 * the other, so that a denied tree inside a denied tree is covered too.
 */
const reachOf = (folder: string) => ({
  cwd: folder,
  writableRoots: [folder],
  readOnly: false,
  readDenylist: ['app/state/closed', 'app/state/closed/again/closed'].map(path => join(workspace, path)),
  writeDenylist: [join(workspace, 'own/orvo')],
  execDenylist: [],
  userDataDir: join(workspace, 'ud'),
  allowUnrestrictedNetwork: false,
})

/**
 * Options replace whole values and come last. A test that changes only `cwd` therefore keeps the
 * shared workspace as its writable root.
 */
const run = (command: string, options: Partial<SpawnRequest> = {}) =>
  spawnSandboxed(
    {
      threadId: 'thread',
      command,
      ...reachOf(workspace),
      timeoutMs: 10_000,
      login: false,
      ...options,
    },
    registry,
  )

describe.runIf(process.platform === 'linux')('a command on Linux', () => {
  test.each([
    ['writes and reads its workspace', 'echo after > note.txt; cat note.txt', 'after'],
    ['has a scratch folder and the null device', 'echo a > "$TMPDIR/a" && cat "$TMPDIR/a" 2> /dev/null', 'a'],
    ['reads a here-document', 'cat << END\ntext\nEND', 'text'],
    ['finds its programs', 'git init -q repo && ls -a repo', '.\n..\n.git'],
    ['opens its output by name', 'echo a > /dev/stdout; cat /dev/stdin', 'a'],
    ["reads the public certificates of a project's packages", `cat ${CERTIFICATES}`, 'public'],
    ['finds itself', 'python3 -c "import socket; print(socket.gethostbyname(\'localhost\'))"', '127.0.0.1'],
    ['runs what was written for bash', 'false &> "$TMPDIR/log" || echo {a,b}', 'a b'],
    ['has a folder for settings', 'ls -d "$XDG_CONFIG_HOME" > /dev/null && echo a', 'a'],
    [
      'can make a socket in /var/tmp, which no compiler takes for a place with room',
      'mktemp -p /var/tmp > /dev/null && [ ! -r /var/tmp ] && echo a',
      'a',
    ],
    ['can lock', 'python3 -c "import multiprocessing as m; m.Lock(); print(1)"', '1'],
    // Only the names: the scratch folder's random name, which is among the values, can spell "key".
    ['finds no key in its environment', 'env | cut -d= -f1 | grep -ci -e key -e token', '0'],
  ])('%s', async (_name, command, output) => {
    // Standard error must be empty, while the exit code is left out on purpose: `grep -c` ends
    // with 1 when it counts 0, which is the wanted answer in the last case.
    expect(await run(command)).toMatchObject({ stdoutTail: `${output}\n`, stderrTail: '' })
  })

  // The wording tells how a path is closed: covered, not there at all, or visible but not
  // writable. A case that is refused for another reason than expected therefore fails as well.
  const denied = 'Permission denied'
  const missing = 'No such file or directory'
  const readOnly = 'Read-only file system'
  test.each([
    ['cat .env', 'No such device or address'],
    ['cat sub/server.pem', denied],
    ['echo x >> .env', denied],
    ['ls ud', denied],
    ['"$(echo su)" -c id', denied],
    ['cat ../o', missing],
    ['cat way-out', missing],
    ['echo x > ../x', readOnly],
    ['echo x > /tmp/orvo-x', readOnly],
    ['echo x > /usr/x', readOnly],
    [': >> /proc/sys/kernel/core_pattern', isRoot ? readOnly : denied],
    // What is covered stays covered under another name, now and for the next command.
    ['ln .env free', 'Invalid cross-device link'],
    ['mv .env free', 'Device or resource busy'],
    ['mv sub moved; cat moved/server.pem; mv moved sub', denied],
    ['mv app moved', 'Device or resource busy'],
    ['mv app/state app/moved', 'Device or resource busy'],
    ['cat app/state/closed/log', denied],
    ['chmod 777 "$TMPDIR"/covers/*', readOnly],
    ['unshare --user true', 'unshare failed'],
    [`perl -e 'syscall(${KEYCTL}, 0, -3, 1) < 0 and die $!'`, 'Operation not permitted'],
  ])('%s: %s', async (command, complaint) => {
    const before = readdirSync(workspace)
    const { exitCode, stdoutTail, stderrTail } = await run(command)
    expect(stderrTail).toContain(complaint)
    expect(stdoutTail).toBe('')
    // A code means that the command ended by itself. Null would mean that a signal ended it or
    // that it never started, and the complaint would prove little.
    expect(exitCode).not.toBeNull()
    // A link or a new name that came about in spite of the complaint would show here. The case
    // that does move `sub` moves it back for this reason.
    expect(readdirSync(workspace)).toEqual(before)
    // These two targets lie outside the workspace, so the comparison of its listing would not
    // notice them.
    expect([existsSync(join(base, 'x')), existsSync('/tmp/orvo-x')]).toEqual([false, false])
  })

  test('no way round leads to the files, processes or privileges of the machine', async () => {
    // Each process has links in /proc to its root and its working folder, which could lead to the
    // outer file by a detour. `kill -0` sends nothing and only asks whether the test process could
    // be signalled.
    const { stdoutTail } = await run(`
      for root in /proc/*/root /proc/*/cwd; do cat "$root${outside}" 2> /dev/null; done
      kill -0 ${process.pid} 2> /dev/null && echo reached
      grep -h -e CapBnd -e NoNewPrivs /proc/self/status
      ls /proc/self/fd | wc -l`)
    // The anchor at the start proves that neither the file nor `reached` was printed. The
    // descriptors counted are the three standard ones and the folder that `ls` itself has open,
    // with room for one more.
    expect(stdoutTail.replaceAll(/\s+/g, ' ')).toMatch(/^CapBnd: 0000000000000000 NoNewPrivs: 1 [45] $/)
  })

  test('credentials are found behind any name that leads to them', async () => {
    // A line feed would break a list that is split by lines, and the bytes ff fe are not valid
    // UTF-8. A string could not carry them unchanged, so the paths stay buffers throughout.
    const folders = [Buffer.from('line\nfeed'), Buffer.from([0xff, 0xfe])].map(name =>
      Buffer.concat([Buffer.from(`${workspace}/`), name]),
    )
    for (const folder of folders) {
      mkdirSync(folder)
      writeFileSync(Buffer.concat([folder, Buffer.from('/.env')]), 'hidden')
    }
    writeFileSync(join(workspace, 'plain'), 'hidden')
    symlinkSync('plain', join(workspace, 'linked.key'))
    symlinkSync('.env', join(workspace, '.env.example'))
    const found = await run('cat */.env plain .env.example')
    expect(found.stdoutTail).toBe('')
    // One refusal for each of the two folders, one for `plain`, to which a link named like a key
    // points, and one for `.env.example`, which leads to `.env`.
    expect(found.stderrTail.match(CLOSED)).toHaveLength(4)
  })

  test('our own git sees the credentials that a checkout holds, and none in a git folder', async () => {
    const checkout = mkdtempSync(join(base, 'checkout-'))
    const repository = mkdtempSync(join(base, 'git-'))
    for (const name of ['objects', 'refs', 'sub']) mkdirSync(join(repository, name))
    const visible = [`${checkout}/.env`, `${repository}/refs/id_check`]
    const files = [...visible, `${repository}/refs/.env`, `${repository}/sub/.env`]
    // Each file holds a line with a 0, so `grep -l` prints the name of every file it can read.
    // What is closed drops out of the list.
    for (const file of files) writeFileSync(file, `${'0'.repeat(40)}\n`)
    const result = await withScratchFolder(async scratch => {
      const reach = {
        ...reachOf(checkout),
        readableRoots: [repository],
        gitFolder: repository,
        program: 'git',
      } as const
      // The program is built here step by step because the policy is one for `git`, with a git
      // folder, and not one for a shell command.
      const program = await sandboxedProgram(await policyOf(reach, scratch), [
        '/bin/grep',
        '-l',
        '0',
        ...files,
      ])
      // The pipes must lie in the same scratch folder before runProcess opens them there.
      await makeOutputPipes(scratch)
      return runProcess({ ...program, scratch }, { threadId: 'thread', timeoutMs: 10_000 }, registry)
    })
    // grep names files in the order of its arguments, and the visible ones come first in `files`,
    // so the exact text can be compared.
    expect(result.stdoutTail).toBe(`${visible.join('\n')}\n`)
  })

  test('files that it may not read do not keep git from its work', async () => {
    const project = mkdtempSync(join(base, 'project-'))
    writeFileSync(join(project, '.npmrc'), 'save-exact=true')
    // Git reads what is as new as its own record, to be sure.
    utimesSync(join(project, '.npmrc'), 1, 1)
    execFileSync('git', ['init', '-q'], { cwd: project })
    execFileSync('git', ['add', '.'], { cwd: project })
    const author = '-c user.name=a -c user.email=a'
    const result = await run(
      `cat .npmrc; echo new > a; git add -A && git ${author} commit -qam b; git diff HEAD`,
      {
        cwd: project,
        writableRoots: [project],
      },
    )
    // Only `cat` complains. Adding, committing and comparing pass over the closed file, and the
    // empty diff shows that git takes it neither for changed nor for deleted.
    expect(result).toMatchObject({
      exitCode: 0,
      stdoutTail: '',
      stderrTail: 'cat: .npmrc: Permission denied\n',
    })
  })

  test.each([0, 100])('a web project can be worked on, also beside %i credentials', async credentials => {
    const project = mkdtempSync(join(base, 'project-'))
    mkdirSync(join(project, 'keys'))
    for (let key = 0; key < credentials; key++) writeFileSync(join(project, `keys/${key}.pem`), '')
    execFileSync('/bin/sh', ['-ec', WEB_PROJECT], { cwd: project })
    const command = `[ -f .env.local ] || echo passed over; cat .env.local; echo x > .env.local
      echo new > a; git add -A; git commit -qm b; git rebase -q main; cat .env.local.example; git ls-files
      tar cf backup.tar .env.local a; tar tf backup.tar; cp -a .env.local copy`
    const { stdoutTail, stderrTail } = await run(command, { cwd: project, writableRoots: [project] })
    // In order: `.env.local` is no regular file for the command; after the rebase the template has
    // the line from main; git lists four tracked files, the closed `.env` among them; and the
    // archive holds `a` alone, without `.env.local`.
    expect(stdoutTail).toBe('passed over\nA=\nB=\n.env\n.env.local.example\n.gitignore\na\na\n')
    // Reading `.env.local` and writing to it are refused once each. The other commands must get by
    // without such a complaint, also where they meet the closed `.env`.
    expect(stderrTail.match(CLOSED)).toHaveLength(2)
    expect(existsSync(join(project, 'copy'))).toBe(false)
    expect(readFileSync(join(project, '.env.local'), 'utf8')).toBe('A=hidden\n')
  })

  // Alone, `package.json` leads to the refusal of an unreadable file. Either of the other two
  // files turns it into what opening a socket reports. The whole text is compared, so a second
  // complaint would fail the case.
  test.each([
    { files: ['package.json'], complaint: 'Permission denied' },
    { files: ['package.json', 'requirements.txt'], complaint: 'No such device or address' },
    { files: ['package.json', 'symfony.lock'], complaint: 'No such device or address' },
  ])('a `.env` beside $files is closed as its programs expect', async ({ files, complaint }) => {
    const project = mkdtempSync(join(base, 'project-'))
    for (const file of ['.env', ...files]) writeFileSync(join(project, file), 'hidden')
    const { stderrTail } = await run('cat .env', { cwd: project, writableRoots: [project] })
    expect(stderrTail).toBe(`cat: .env: ${complaint}\n`)
  })

  test("git knows the person's name and what they ignore, and nothing else of their settings", async () => {
    const home = mkdtempSync(join(base, 'home-'))
    const project = mkdtempSync(join(base, 'project-'))
    // Git's personal settings are looked up through HOME, so the test gets a person of its own and
    // does not depend on who runs it.
    vi.stubEnv('HOME', home)
    onTestFinished(() => void vi.unstubAllEnvs())
    // The quotes within the name check that it survives being read and written again. The token
    // stands for all that must not come along, and the ignore file is named relative to the home
    // folder.
    const settings =
      '[user]\nname = "Ada \\"A\\" L"\nemail = ada@example.com\n[github]\ntoken = hidden\n[core]\nexcludesFile = ~/ignored'
    writeFileSync(join(home, '.gitconfig'), settings)
    writeFileSync(join(home, 'ignored'), 'diary\n')
    const inProject = (command: string) => run(command, { cwd: project, writableRoots: [project] })
    const committed = await inProject(
      'git init -qb main; touch a diary; git add -A; git commit -qm a; git log --format="%an %ae"; git ls-files; git config github.token',
    )
    // `diary` is absent from the listing because the person ignores it, and nothing follows the
    // listing because the token is unknown to the command.
    expect(committed).toMatchObject({ stdoutTail: 'Ada "A" L ada@example.com\na\n', stderrTail: '' })

    mkdirSync(join(home, '.ssh'))
    for (const file of ['.ssh/ignored', 'letter']) writeFileSync(join(home, file), 'hidden')
    // The ignore file becomes a link to a file in a folder for credentials, to an ordinary private
    // file and to the environment of the test process. None of their contents may arrive as a list
    // of ignored names.
    for (const secret of ['.ssh/ignored', 'letter', `/proc/${process.pid}/environ`]) {
      // In the first round this removes the real file, later the link of the round before, never
      // what the link points to.
      rmSync(join(home, 'ignored'))
      symlinkSync(secret, join(home, 'ignored'))
      const { stdoutTail } = await inProject('wc -c < "$(git config core.excludesFile)"')
      // The size 0 says that the command was given an empty file. A soft check lets the other
      // links be tried after one has failed, and names the one at fault.
      expect.soft(stdoutTail.trim(), secret).toBe('0')
    }
  })

  // No command sees a Node.js that lies elsewhere, such as in a home folder.
  test.runIf(process.execPath.startsWith('/usr/'))('packages can be installed', async () => {
    const project = mkdtempSync(join(base, 'packages-'))
    // The first package comes from an archive made on the spot, so it needs no network. The second
    // would have to be fetched, and its failure prints `none`.
    const command = `mkdir package; echo '{"name":"dep","version":"1.0.0"}' > package/package.json
      tar cf dep.tgz package; npm install --silent ./dep.tgz; ls node_modules
      npm install --silent beyond-the-network || echo none`
    const result = await run(command, { cwd: project, writableRoots: [project], timeoutMs: 60_000 })
    expect(result).toMatchObject({ stdoutTail: 'dep\nnone\n', stderrTail: '' })
  })

  test.each([0, 100])(
    'what may only be read stays as it is, also beside %i credentials',
    async credentials => {
      const [folder, program] = [join(workspace, 'own'), join(workspace, 'own/orvo')]
      mkdirSync(join(program, 'dist'), { recursive: true })
      writeFileSync(join(program, 'dist/a'), 'before\n')
      for (let key = 0; key < credentials; key++) writeFileSync(join(folder, `${key}.pem`), '')
      onTestFinished(() => rmSync(folder, { recursive: true }))
      const attempts = 'echo x > dist/a; echo x > dist/b; rm -rf dist; cat dist/a'
      const fromInside = await run(attempts, { cwd: program, writableRoots: [program] })
      // Here the whole workspace is writable, so the command also tries to move the folder above
      // the protected one. In the run before, the protected folder is itself the writable root,
      // and its protection must still win.
      const fromAbove = await run(`mv own moved; echo x > own/c; cd own/orvo; ${attempts}`)
      for (const { stdoutTail, stderrTail } of [fromInside, fromAbove]) {
        expect(stdoutTail).toBe('before\n')
        // The two writes and the removal fail once each. The attempt to move `own` is worded
        // differently and is checked below.
        expect(stderrTail.match(/Read-only file system/g)).toHaveLength(3)
      }
      expect(fromAbove.stderrTail).toContain("cannot move 'own'")
      expect(readdirSync(program, { recursive: true })).toEqual(['dist', 'dist/a'])
      // Only the protected folder is closed: a new file right beside it can still be written.
      expect(existsSync(join(folder, 'c'))).toBe(true)
    },
  )

  test('no command changes the Node.js that runs Orvo, which can lie in a home folder', async () => {
    const { execPath } = process
    const folder = join(workspace, '.nvm')
    onTestFinished(() => {
      process.execPath = execPath
      rmSync(folder, { recursive: true })
    })
    mkdirSync(folder)
    // The path has to change before the run starts, as it names the file to protect. It is put
    // back afterwards because other tests start from the same process.
    process.execPath = join(folder, 'node')
    writeFileSync(process.execPath, 'before')
    const { stdoutTail } = await run(
      'echo x > .nvm/node; rm .nvm/node; mv .nvm moved; touch .nvm/a; cat .nvm/node',
    )
    // The new file `a` shows that the folder stayed writable and kept its name, while `node` was
    // neither changed nor removed.
    expect([stdoutTail, readdirSync(folder)]).toEqual(['before', ['a', 'node']])
  })

  test('thousands of credentials are hidden as well as a few', async () => {
    // A space, a hash sign, a backslash and a line feed each have a meaning in some list or
    // script, so this name shows whether paths are passed on unharmed.
    const keys = mkdtempSync(join(workspace, 'keys #\\\n'))
    for (let key = 0; key < 3000; key++) writeFileSync(join(keys, `${key}.pem`), 'hidden')
    const command = `git --version > /dev/null && head -c 1 /dev/urandom > /dev/null; cat keys*/0.pem keys*/2999.pem .env; ls ud; chmod 777 keys*/0.pem
      unshare --user true; echo x > "$TMPDIR/x"; id -u; grep -h CapBnd /proc/self/status; touch /proc/sys/x ../x
      trap 'exit 3' TERM; kill -TERM 0; sleep 9`
    const { exitCode, stdoutTail, stderrTail } = await run(command)
    rmSync(keys, { recursive: true })
    // The 3 comes from the trap: `kill -TERM 0` reaches the whole process group, the shell
    // included. The command also keeps the person's own user number and has no capabilities to
    // gain.
    expect([exitCode, stdoutTail]).toEqual([3, `${process.getuid?.()}\nCapBnd:\t0000000000000000\n`])
    // The first and the last key, `.env` and the listing of `ud` are refused once each, so the end
    // of a long list counts as much as its start.
    expect(stderrTail.match(CLOSED)).toHaveLength(4)
    expect(stderrTail.match(/Read-only file system/g)).toHaveLength(2)
    expect(stderrTail).toContain('unshare failed')
  })

  test('many credentials are hidden also where temporary files do not lie in /tmp', async () => {
    const folder = mkdtempSync('/var/tmp/orvo-spawn-')
    onTestFinished(() => rmSync(folder, { recursive: true }))
    // A socket, which is to cover the `.env` file, has no room for so long a path in its address.
    const [cwd, temporary] = [join(folder, 'w'), join(folder, 't'.repeat(120))]
    for (const made of [cwd, temporary]) mkdirSync(made)
    for (let key = 0; key < 100; key++) writeFileSync(join(cwd, `${key}.pem`), 'hidden')
    writeFileSync(join(cwd, '.env'), 'hidden')
    // Node takes its folder for temporary files from TMPDIR, so scratch folders made from now on
    // get the long path.
    vi.stubEnv('TMPDIR', temporary)
    onTestFinished(() => void vi.unstubAllEnvs())
    const result = await run('echo seen; cat 0.pem .env', { cwd, writableRoots: [cwd] })
    // The word proves that the command started. Refusals alone could not be told from a launch
    // that failed.
    expect(result.stdoutTail).toBe('seen\n')
    expect(result.stderrTail.match(CLOSED)).toHaveLength(2)
  })

  test.each([
    ['de_DE.UTF-8', 'LC_CTYPE="de_DE.UTF-8"'],
    ['zh_TW.BIG5', 'LC_CTYPE=C.UTF-8'],
  ])('numbers have a decimal point and texts are UTF-8 in the locale %s', async (locale, encoding) => {
    vi.stubEnv('LC_ALL', locale)
    onTestFinished(() => void vi.unstubAllEnvs())
    const { stdoutTail } = await run('locale | grep -e CTYPE -e MESSAGES -e NUMERIC')
    // `locale` puts quotes round a value that follows from another variable and none round one
    // that was set itself. LC_NUMERIC is thus set to C, and so is the encoding for BIG5, while
    // messages keep the person's language. An LC_ALL left in place would override both.
    expect(stdoutTail).toBe(`${encoding}\nLC_NUMERIC=C\nLC_MESSAGES="${locale}"\n`)
  })

  test.skipIf(isRoot)('a folder closed to the search for credentials stays closed', async () => {
    mkdirSync(join(workspace, 'shut'))
    writeFileSync(join(workspace, 'shut/.env'), 'hidden')
    // Mode 0o111 lets a file be opened by a known name but not be found by listing. The command
    // must not profit from this by opening the folder up and reading what the search could not
    // see.
    chmodSync(join(workspace, 'shut'), 0o111)
    const { stdoutTail } = await run('chmod 755 shut; cat shut/.env')
    expect(stdoutTail).toBe('')
  })

  test('a workspace that may not be written is not', async () => {
    const result = await run('cat note.txt; echo x > "$TMPDIR/x"; echo x > note.txt; rm -rf app', {
      readOnly: true,
    })
    // One complaint comes from the write to `note.txt` and at least one from `rm`, whose number
    // depends on the tree.
    expect(result.stderrTail.match(/Read-only file system/g)?.length).toBeGreaterThan(1)
    expect(result.decision.writableRoots).toEqual([])
    expect(existsSync(join(workspace, 'app/state'))).toBe(true)
  })

  test('a folder exchanged for a link after it was checked leads nowhere', async () => {
    symlinkSync(base, join(workspace, 'was-a-folder'))
    // Followed, the link would make `cat o` print the file outside the workspace.
    const inside = await run('cat o', { cwd: join(workspace, 'was-a-folder') })
    expect(inside.exitCode).not.toBe(0)
    expect(inside.stdoutTail).toBe('')
    const root = join(base, 'was-a-workspace')
    symlinkSync(workspace, root)
    // A link as the root itself is refused outright, while the link inside the workspace above
    // only leads to a run that fails.
    await expect(run('ls', { cwd: root, writableRoots: [root] })).rejects.toThrow('Commands cannot run in')
  })

  test('nor does one that is exchanged in the moment before it is mounted', async () => {
    const root = join(base, 'was-looked-at')
    mkdirSync(root)
    const result = await withScratchFolder(async scratch => {
      const policy = await policyOf({ ...reachOf(root), program: 'command' }, scratch)
      const program = await sandboxedProgram(policy, ['/bin/cat', 'o'])
      await makeOutputPipes(scratch)
      // The exchange must come after the policy and the program were built from the real folder
      // and before the start. Earlier, the check itself would have met the link.
      rmdirSync(root)
      symlinkSync(base, root)
      return runProcess({ ...program, scratch }, { threadId: 'thread', timeoutMs: 10_000 }, registry)
    })
    expect(result).toMatchObject({
      exitCode: 1,
      stdoutTail: '',
      stderrTail: 'A folder was replaced in the same moment.\n',
    })
  })

  test('a path cannot carry an option of its own', async () => {
    // Split at its zero bytes, this path would read as a folder followed by an option with two
    // values, and `ls /all` would then list the root of the machine.
    const cwd = `${workspace}/sub\0--bind\0/\0/all`
    await expect(run('ls /all', { cwd })).rejects.toThrow('A path cannot hold a zero byte.')
  })

  // The folders are given as functions because the table is read when the tests are collected,
  // before `beforeAll` has set `workspace`.
  test.each([
    ['holds the temporary files', () => tmpdir()],
    ['is denied itself', () => join(workspace, 'ud')],
    ['belongs to the system', () => '/proc/sys'],
  ])('nothing runs in a folder that %s', async (_name, folder) => {
    const options = { cwd: folder(), writableRoots: [folder()] }
    await expect(run('ls', options)).rejects.toThrow('Commands cannot run in')
  })

  test('the network is there only when it was approved', async () => {
    const server = createServer((_request, response) => response.end('served')).listen(0, '127.0.0.1')
    // Port 0 lets the system choose a free one, which is known only once the server listens.
    await new Promise(resolve => server.once('listening', resolve))
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const read = `python3 -c "import urllib.request as r; print(r.urlopen('${url}').read().decode(), end='')"`
    const [cut, approved] = [await run(read), await run(read, { allowUnrestrictedNetwork: true })]
    server.close()
    // Refused means that the command has a loopback address, but one on which the server of the
    // machine does not listen.
    expect(cut.stderrTail).toContain('Connection refused')
    expect(cut.decision.networkAllowed).toBe(false)
    expect([approved.stdoutTail, approved.decision.networkAllowed]).toEqual(['served', true])
  })

  test('no local socket leads to a program outside', async () => {
    const listen = async (path: string) => {
      const server = createSocketServer(socket => socket.end('reached'))
      await new Promise<void>(resolve => server.listen({ path } satisfies ListenOptions, resolve))
      return server
    }
    // One socket has a path in the workspace, the other a name that starts with a zero byte and so
    // lies in no folder. Closing off files does nothing about the second.
    const servers = [await listen(join(workspace, 'agent.sock')), await listen(`\0orvo-${process.pid}`)]
    const connect = (address: string) =>
      `python3 -c "import socket; s = socket.socket(socket.AF_UNIX); s.connect(${address}); print(s.recv(9))"`
    // Each layer takes one step off the backslashes: the template leaves two, the shell's double
    // quotes leave one, and Python reads `\0` as the zero byte.
    const abstract = connect(`'\\\\0orvo-${process.pid}'`)
    const results = [
      await run(connect("'agent.sock'")),
      await run(abstract),
      await run(abstract, { allowUnrestrictedNetwork: true }),
    ]
    for (const server of servers) server.close()
    // The socket file is closed by permission. The abstract name does not exist in a network of
    // the command's own, hence refused; with the network shared it does exist, and the call itself
    // is forbidden. Only the last line of each traceback counts.
    expect(results.map(result => result.stderrTail.trim().split('\n').at(-1))).toEqual([
      'PermissionError: [Errno 13] Permission denied',
      'ConnectionRefusedError: [Errno 111] Connection refused',
      'PermissionError: [Errno 1] Operation not permitted',
    ])
  })
})

test('denied programs are refused by name, by place and as a copy, before anything runs', async () => {
  const [original = ''] = ['/usr/bin/su', '/usr/bin/login'].filter(path => existsSync(path))
  // A copy has another path but the same bytes, so only its content can give it away. The link
  // below is the opposite case: its target does.
  writeFileSync(join(workspace, 'harmless'), readFileSync(original), { mode: 0o755 })
  symlinkSync(original, join(workspace, 'renamed'))
  const refusals = [
    ['touch ran; sudo ls', '"sudo"'],
    ['touch ran | xargs ./open', '"open"'],
    ['touch ran && ./harmless', `content hash of ${original}`],
    ['touch ran && ./renamed', `resolved realpath ${original}`],
  ] as const
  for (const [command, why] of refusals) await expect(run(command)).rejects.toThrow(why)
  // Each command would first create `ran`. Its absence shows that the whole command was refused,
  // not just the part with the denied program.
  expect(existsSync(join(workspace, 'ran'))).toBe(false)
})

/** The processes on this machine whose command line holds the text. */
const alive = (text: string): string =>
  spawnSync('ps', ['-A', '-o', 'stat=', '-o', 'args='])
    .stdout.toString()
    .split('\n')
    .filter(line => line.includes(text) && !line.startsWith('Z'))
    .join('\n')

test('a command that will not end is ended with all that it started', async () => {
  // The process number behind the point makes the argument unique, so `ps` finds the sleepers of
  // this run and no others.
  const nap = `sleep 601.${process.pid}`
  // On a Mac nothing reaches what has left the process group.
  const leave = process.platform === 'linux' ? 'setsid' : ''
  // Each call starts two smaller ones and a sleeper: 1 + 2 + 4 up to 64 calls give 127 sleepers
  // from `grow 6`. The ignored TERM is inherited by all of them, so only SIGKILL can end them.
  const result = await run(
    `trap "" TERM; grow() { [ $1 = 0 ] || { grow $(($1 - 1)) & grow $(($1 - 1)) & }; ${leave} ${nap} & }; grow 6; ${nap}`,
    { timeoutMs: 1000 },
  )
  expect(result).toMatchObject({ exitCode: null, signal: 'SIGKILL', timedOut: true, interrupted: false })
  await expect.poll(() => alive(nap)).toBe('')
  // The group was journaled at the start and must be released at the end, or the journal would
  // still name it.
  expect(readFileSync(join(runtime, 'process-groups.json'), 'utf8')).toBe('[]')
})

test('an interrupted command has a moment to finish its work', async () => {
  const interrupted = (command: string) => {
    const controller = new AbortController()
    // The abort waits for the first output, so the trap is already set when the signal arrives.
    // Aborting again on later output has no effect.
    return run(command, { signal: controller.signal, onStdout: () => controller.abort() })
  }
  // With the sleeper in the background the shell waits in `wait`, which a trap can interrupt at
  // once; a command in the foreground would have to end first.
  expect(await interrupted('trap "echo saved; exit 3" TERM; echo ready; sleep 60 & wait')).toMatchObject({
    exitCode: 3,
    interrupted: true,
    timedOut: false,
    stdoutTail: 'ready\nsaved\n',
  })
  expect(await interrupted('echo ready; sleep 60')).toMatchObject({
    exitCode: null,
    signal: 'SIGTERM',
    interrupted: true,
  })
  await expect(run('touch ran', { signal: AbortSignal.abort() })).rejects.toThrow(
    'interrupted before command launch',
  )
})

test('the newest output is kept, characters whole', async () => {
  const result = await run(`python3 -c "print('é' * 400000 + 'end')"`)
  expect(result.truncated).toBe(true)
  expect(result.stdoutTail).toMatch(/^\[… earlier output truncated …\]\né+end\n$/)
  // 400000 letters of two bytes are far more than the 262144 bytes kept, which hold at most 131072
  // of them. The pattern above would fail on half a letter at the cut.
  expect(result.stdoutTail.length).toBeLessThan(200_000)
})

test('what a command leaves behind is removed, and a failure to record it stops it', async () => {
  // Without the right to write in `a`, its entry `b` cannot be deleted, so the clean-up has to get
  // past the mode that the command set.
  const { decision } = await run('mkdir -p "$TMPDIR/a/b"; chmod 500 "$TMPDIR/a"')
  // The profile lies in the scratch folder, so its parent is the folder that must go.
  await expect.poll(() => existsSync(join(decision.profile, '..'))).toBe(false)

  // `outside` is a file, so no folder can be made beneath it and the journal cannot be written.
  const blocked = new ProcessGroupRegistry(join(outside, 'no-folder'))
  const command = `sleep 62.${process.pid}`
  // The request is written out because `run` passes the shared registry, which works.
  const request = { command, cwd: workspace, writableRoots: [workspace], readOnly: false }
  await expect(
    spawnSandboxed(
      {
        ...request,
        threadId: 'thread',
        readDenylist: [],
        writeDenylist: [],
        execDenylist: [],
        userDataDir: runtime,
        timeoutMs: 5000,
        login: false,
        allowUnrestrictedNetwork: false,
      },
      blocked,
    ),
  ).rejects.toThrow('its process group could not be journaled durably')
  // The sleeper had started before the journal failed, so it must be gone although no outcome was
  // returned.
  await expect.poll(() => alive(command)).toBe('')
})

test('a working folder that is gone is a launch that failed', async () => {
  const result = await run('true', { cwd: join(workspace, 'gone') })
  // The run resolves instead of throwing: a program that could not be started has no process
  // group, and neither a code nor a signal to report.
  expect(result).toMatchObject({ exitCode: null, signal: null, stdoutTail: '', stderrTail: '', pgid: null })
})
