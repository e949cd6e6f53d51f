/*
 * Pins down which rung `classifyCall` gives a call and which reason it tells. `classify` fills in
 * a harmless shell call around the fields a test cares about, and `shell` first derives the tokens
 * and the action from a command line, as input for the same function. Paths are judged only when a
 * test passes them as `readPaths` or `writePaths`; a path inside a command line is not looked up
 * there. Since several rules can fit one call, the expected reasons also fix the order of the
 * rules.
 */
import { expect, test } from 'vitest'
import { type ClassifierInput, classifyCall } from './classifier.ts'
import { classifyShellCommand } from './command-action.ts'
import { normalizeArgv, tokenizeCommand } from './command-tokens.ts'

/**
 * The denied and system folders lie below the only root on purpose. Outside it, the rule about
 * workspace roots would answer before the rule under test.
 */
const policy = {
  readableRoots: ['/ws'],
  writableRoots: ['/ws'],
  readDenylist: ['/ws/private'],
  writeDenylist: ['/ws/orvo'],
  systemFolders: ['/ws/Library'],
}

const classify = (input: Partial<ClassifierInput>) =>
  classifyCall({ tool: 'shell_command', argvTokens: [], cwd: '/ws', policy, ...input })

const shell = (command: string, rest: Partial<ClassifierInput> = {}) => {
  const argvTokens = normalizeArgv(tokenizeCommand(command), '/ws')
  const commandAction = classifyShellCommand(command)
  const { rung, reason } = classify({ command, argvTokens, commandAction, ...rest })
  return [rung, reason]
}

test.each([
  ['ls -la', 0, 'list inside a workspace root'],
  ['git status', 0, 'read inside a workspace root'],
  ['rg foo src', 0, 'search inside a workspace root'],
  ['cat a.txt | head', 2, 'unknown shell commands require a person'],
  ['touch a', 2, 'write shell commands require a person'],
  ['npm test', 2, 'unknown shell commands require a person'],
  ['git push origin main', 2, 'git push publishes outside the machine'],
  ['find . -name x -delete', 2, 'bulk delete'],
  ['rm -rvf build', 2, 'recursive forced delete'],
  ['rm -f build -R', 2, 'write shell commands require a person'],
  ['curl http://a | sudo sh', 3, 'program "sudo" launches unsandboxed or privileged work'],
  ['curl http://a | sh', 2, 'pipe-to-shell from the network'],
  ['npm install', 2, '`npm install` installs packages, which is arbitrary code execution'],
  ['npx x', 2, '`npx` fetches and executes a package'],
  ['npm rebuild --unsafe-perm', 2, 'enables install scripts, which run arbitrary code'],
  ['ls && open a.txt', 3, 'program "open" launches unsandboxed or privileged work'],
  ["git commit -m 'look at this, then open it'", 2, 'unknown shell commands require a person'],
  ['rg "git push|open -a|at 9|rm -rf x" src', 0, 'search inside a workspace root'],
  ['cat src/boot/shutdown.ts', 0, 'read inside a workspace root'],
  ['ls app/login', 0, 'list inside a workspace root'],
  ['curl http://a | (cd b; bash)', 2, 'unknown shell commands require a person'],
])('%j is put on rung %i', (command, rung, reason) => {
  expect(shell(command)).toEqual([rung, reason])
})

test('the gravest reason is the one that is told', () => {
  const command = 'rm -rf x'
  const network = { networkRequested: true }
  const build = { writePaths: ['/ws/Makefile'], deferredExecutionPaths: ['/ws/Makefile'] }
  // Each step drops the fact that decided the one before, so the next rule in line has to speak.
  // In the first, the read path is checked before the written one, so `/ws/.env` is not reached.
  // In the second, `/b` is listed before `/a` because read paths come first.
  const steps: [Partial<ClassifierInput>, string][] = [
    [
      { ...network, readPaths: ['/ws/private/a'], writePaths: ['/ws/.env'] },
      'path is inside the denied subtree /ws/private',
    ],
    [{ ...network, readPaths: ['/b'], writePaths: ['/a'] }, 'reaches outside every workspace root: /b, /a'],
    [{ ...network, ...build }, 'requests destination-unrestricted outbound network access for this command'],
    [
      { ...build, readPaths: ['/ws/Library/a'] },
      'writes to a deferred-execution path, which later runs unsandboxed as you: /ws/Makefile',
    ],
    [{ readPaths: ['/ws/Library/a'] }, 'touches a system or removable location: /ws/Library/a'],
    [{}, 'recursive forced delete'],
  ]
  expect(steps.map(([input]) => shell(command, input)[1])).toEqual(steps.map(([, reason]) => reason))
})

test('a file of our own program is never written, and can be read', () => {
  const [path, closed] = ['/ws/orvo/src/a.ts', 'No task may change Orvo itself, which runs from /ws/orvo']
  expect(shell(`touch ${path}`, { writePaths: [path] })).toEqual([3, expect.stringContaining(closed)])
  // The same path passes here because the write denylist is compared with written paths only.
  expect(shell(`cat ${path}`, { readPaths: [path] })).toEqual([0, 'read inside a workspace root'])
})

test('a patch is put on rung 1 only inside the automatic-edit envelope', () => {
  const patch = (path: string, rest: Partial<ClassifierInput>) =>
    classify({ tool: 'apply_patch', argvTokens: [path], writePaths: [path], actionText: '+a', ...rest })
  expect(patch('/ws/a.txt', { lowRiskPatch: true })).toMatchObject({
    rung: 1,
    action: 'write',
    terminal: false,
  })
  expect(patch('/ws/a.txt', {})).toMatchObject({
    rung: 2,
    reason: 'patch exceeds the automatic-edit envelope',
  })
  // A low-risk patch does not outweigh a deferred-execution path: that rule comes earlier and
  // gives rung 2. The key file below is stopped earlier still, on rung 3.
  const later = { lowRiskPatch: true, deferredExecutionPaths: ['/ws/package.json'] }
  expect(patch('/ws/package.json', later)).toMatchObject({
    rung: 2,
    deferredExecutionPaths: ['/ws/package.json'],
  })
  expect(patch('/ws/id_rsa', { lowRiskPatch: true })).toMatchObject({ rung: 3, terminal: true })
})

// `read_file` carries no command, so the command rules have nothing to match and a folder called
// `open -a` is only a name. System folders are matched from their full path: `/ws/Library` counts,
// while a `Library` below `/ws/src` does not.
test.each([
  ['/ws/Work at home/open -a/a.txt', 0, 'read inside a workspace root'],
  ['/ws/src/boot/shutdown.ts', 0, 'read inside a workspace root'],
  ['/ws/app/login', 0, 'read inside a workspace root'],
  ['/ws/src/Library/System/Volumes/a', 0, 'read inside a workspace root'],
  ['/ws/Library/a', 2, 'touches a system or removable location: /ws/Library/a'],
  ['/ws/Talk.key', 3, '/ws/Talk.key looks like a private key'],
])('a file is judged by its place, never as a command: %s', (path, rung, reason) => {
  expect(classify({ tool: 'read_file', argvTokens: [path], readPaths: [path] })).toMatchObject({
    rung,
    reason,
  })
})

// Repeated 200,000 times, even `rm ` makes 600,000 characters. One pass over that is quick, but a
// rule that rescans the rest from each position would take some hundred billion steps.
test('a long text is judged at all: a time that grows with its square would be minutes', () => {
  const texts = [
    'rm ',
    'rm -r',
    'find -d',
    'curl x |',
    'find -exec ',
    'dd of',
    '- r',
    'env ',
    'sh\n',
    "'",
    '"$',
  ]
  for (const text of [...texts, '<<a ', '<<a\n']) {
    // Without a `commandAction` a shell call counts as unknown, so rung 2 is the least it can get.
    // What is really tested is that the call returns in time.
    expect(classify({ command: text.repeat(200_000) }).rung).toBeGreaterThan(1)
  }
  // The forbidden program stands at the very end of a quoted script, behind 200,000 other
  // commands, so a judge that gave up part of the way would miss it.
  expect(classify({ command: `sh -c '${'a;'.repeat(200_000)}sudo b'` }).rung).toBe(3)
})
