/*
 * Runs the update client against a local feed server that is made before each test, and judges it
 * by the events it tells and the names the server was asked for. The later tests run the client in
 * a child process that replaces an application folder, and learn the outcome from the `started`
 * file. `feed` and `cache` are shared by the helpers and set before each test, so the helpers and
 * the table of cases may read them only while a test runs.
 */
import { execFileSync, spawn } from 'node:child_process'
import { chmodSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest'
import { programs } from '../program.fixture.ts'
import { OFFER, pack, SYSTEM, testFeed, writeApplication } from './feed.fixture.ts'
import { updates } from './update.ts'

type Feed = Awaited<ReturnType<typeof testFeed>>

let feed: Feed
let cache: string
beforeEach(async () => {
  feed = await testFeed()
  cache = join(feed.folder, 'cache')
})
afterEach(() => feed.close())

/** A client of version 1.0.0, and all that it tells. */
async function startClient() {
  const build = { packaged: true, version: '1.0.0', updateKey: feed.key, folder: join(feed.folder, 'orvo') }
  const client = await updates({ build, env: {}, cache, quit: () => {} }).client()
  const told: string[] = []
  // Repeats in a row become one entry: `progress` comes once per new percent, so its count depends
  // on how the archive is cut into pieces.
  const tell = (name: string) => told.at(-1) !== name && told.push(name)
  for (const name of ['checking', 'available', 'none', 'progress', 'downloaded'] as const) {
    client.on(name, () => tell(name))
  }
  client.on('error', error => tell(error.message))
  client.setFeed(feed.url, { development: false })
  return { client, told }
}

test('an update is fetched once, whatever an earlier start has left of it', async () => {
  const { url } = feed.offer('1.0.1')
  const first = await startClient()
  await first.client.check()
  // `check` resolves with the offer while the download still runs, so what follows `available` has
  // to be polled for.
  await expect.poll(() => first.told).toEqual(['checking', 'available', 'progress', 'downloaded'])
  await first.client.check()
  // No `progress` this time: the file in the cache has the promised sha512, so nothing is fetched.
  await expect.poll(() => first.told.slice(4)).toEqual(['checking', 'available', 'downloaded'])

  const second = await startClient()
  await second.client.check()
  await expect.poll(() => second.told).toEqual(['checking', 'available', 'downloaded'])
  expect(feed.asked.filter(name => name === url)).toHaveLength(1)

  // The trial folder is removed before `downloaded` is raised, so the archive is the only entry
  // left here. Its new content has another hash, which forces the second request.
  const [kept = ''] = readdirSync(cache)
  writeFileSync(join(cache, kept), 'half')
  const third = await startClient()
  await third.client.check()
  await expect.poll(() => third.told.at(-1)).toBe('downloaded')
  expect(feed.asked.filter(name => name === url)).toHaveLength(2)
})

// The same version, an older one, and a preview of the running one: 1.0.0-canary.7 has equal
// numbers, but a preview comes before its release.
test.each(['1.0.0', '0.9.9', '1.0.0-canary.7'])('version %s is no update', async version => {
  feed.offer(version)
  const { client, told } = await startClient()
  await client.check()
  expect(told).toEqual(['checking', 'none'])
})

/**
 * The pieces are made on demand and stop when the connection closes, so the client has to be the
 * one that ends this.
 */
const endless = (response: ServerResponse) => {
  const pieces = Readable.from(
    (function* () {
      for (;;) yield Buffer.alloc(65_536)
    })(),
  )
  response.on('close', () => pieces.destroy())
  pieces.pipe(response)
}
const elsewhere = (response: ServerResponse) => response.writeHead(302, { location: '/elsewhere' }).end()
/**
 * Promises 1000 bytes and cuts the connection once the first is written.
 */
const breaksOff = (response: ServerResponse) => {
  response.writeHead(200, { 'content-length': 1000 }).write('a', () => response.destroy())
}

/** What a feed does after it has offered 1.0.1 as it should, and a word of what is told then. */
const lies: [string, string, (file: ReturnType<Feed['offer']>) => unknown][] = [
  ['has no offer', '404', () => feed.served.delete(OFFER)],
  ['has no signature', 'signature', () => feed.served.delete(`${OFFER}.sig`)],
  ['has half a signature', 'signature', () => feed.served.set(`${OFFER}.sig`, 'half')],
  ['offers what was not signed', 'signature', () => feed.served.set(OFFER, '{"version":"2.0.0"}')],
  ['sends us elsewhere', '302', () => feed.served.set(OFFER, elsewhere)],
  ['never ends its offer', 'more than', () => feed.served.set(OFFER, endless)],
  ['signs what is no offer', 'parse', () => feed.publish({ version: 'latest' })],
  ['names a path', 'parse', file => publish({ ...file, url: `../../${file.url}` })],
  ['names another server', 'parse', file => publish({ ...file, url: `http://127.0.0.1/${file.url}` })],
  [
    'names another system',
    'parse',
    file => publish({ ...file, url: file.url.replace(SYSTEM, 'plan9-mips') }),
  ],
  ['has another archive', 'sha512', file => feed.served.set(file.url, 'x')],
  ['never ends its archive', 'more than', file => feed.served.set(file.url, endless)],
  ['breaks off', 'net::ECONNRESET', file => feed.served.set(file.url, breaksOff)],
  ['has an old application in it', 'version 1.0.1', file => publish(file, '1.0.2')],
  ['offers what our Node.js cannot start', 'needs Node.js 1', () => feed.offer('1.0.1', forAnotherNode())],
  ['has no application in it', 'tar', () => feed.offer('1.0.1', Buffer.from('not packed'))],
  ['unpacks beside its folder', 'tar', () => feed.offer('1.0.1', escaping())],
]
/**
 * Changes to `file` let a case spoil one field of a good offer. With version 1.0.2 the offer is
 * newer than its archive, whose package.json still says 1.0.1.
 */
const publish = (file: object, version = '1.0.1') => feed.publish({ version, files: [file] })

function forAnotherNode(): Buffer {
  const builtWith = { node: '1.2.3', modules: '1' }
  // The version is the promised one, so the archive passes that comparison in `unpack` and reaches
  // `refuseOtherNode` behind it.
  return pack(join(feed.folder, 'other'), '1.0.1', { builtWith })
}

/** An archive with one file, whose place is two folders up. */
function escaping(): Buffer {
  writeFileSync(join(feed.folder, 'escaped'), '')
  // The tar of a Mac renames entries with `-s`, GNU tar with `--transform`. Unpacked in
  // `cache/update`, the name `../../escaped` would land in `feed.folder`.
  const transform = process.platform === 'darwin' ? ['-s', ',^,../../,'] : ['--transform', 's,^,../../,']
  // Without `P` tar would strip the leading `../` from the name, and the archive would be
  // harmless.
  const archive = execFileSync('tar', ['-czP', ...transform, '-C', feed.folder, 'escaped'])
  // Removed again, so that the file can be there at the end of the test only if unpacking put it
  // there.
  execFileSync('rm', [join(feed.folder, 'escaped')])
  return archive
}

test.each(lies)('a feed that %s is refused', async (_case, word, lie) => {
  lie(feed.offer('1.0.1'))
  const { client, told } = await startClient()
  // A bad offer rejects `check`, a bad archive is told by an `error` event after it; both end up
  // in `told`.
  await client.check().catch(error => told.push(error.message))
  await expect.poll(() => told.at(-1)).toContain(word)
  expect(told).not.toContain('downloaded')
  expect(() => client.quitAndInstall()).toThrow('No update')
  expect(existsSync(join(feed.folder, 'escaped'))).toBe(false)
})

test('what cannot be checked is never fetched, and is once it can be', async () => {
  const { sha512, ...unchecked } = feed.offer('1.0.1')
  publish(unchecked)
  const { client, told } = await startClient()
  await client.check()
  publish({ ...unchecked, sha512 })
  await client.check()
  await expect.poll(() => told.at(-1)).toBe('downloaded')
  expect(told.filter(name => name === 'progress')).toHaveLength(1)
  // The order matters: no archive is asked for between the two offers, and `url` is asked for once
  // the sha512 is there.
  expect(feed.asked).toEqual([OFFER, `${OFFER}.sig`, OFFER, `${OFFER}.sig`, unchecked.url])
})

test('another feed ends the download from the last one, and what that had brought', async () => {
  const { url } = feed.offer('1.0.1')
  const { client, told } = await startClient()
  const other = await testFeed()
  try {
    const ended = new Promise(resolve =>
      feed.served.set(url, response => {
        response.on('close', resolve).write('half')
        // Changes the feed from within the answer, so the download is surely under way. Closing
        // the old feed aborts it, which closes this response and settles `ended`.
        client.setFeed(other.url, { development: false })
      }),
    )
    await client.check()
    await ended
    await expect(client.check()).rejects.toThrow('404')
    // The second `checking` is the new feed's. The old one tells neither its progress nor the
    // error of its aborted download.
    expect(told).toEqual(['checking', 'available', 'checking'])
  } finally {
    other.close()
  }
})

const { write, remove } = programs()
afterAll(remove)

/** Version 1.0.0 of an application that installs what it finds. */
const installing = write(
  'installing',
  `import { updates } from './node/updates/update.ts'
   const { FEED, KEY, CACHE, FOLDER, BEFORE_INSTALL, AT_QUIT } = process.env
   // Nothing is closed to root.
   if (process.getuid() === 0) process.setuid(65534)
   const build = { packaged: true, version: '1.0.0', updateKey: KEY, folder: FOLDER }
   const quit = () => { new Function(AT_QUIT)(); process.exit() }
   const client = await updates({ build, env: {}, cache: CACHE, quit }).client()
   client.on('downloaded', () => { new Function(BEFORE_INSTALL)(); client.quitAndInstall() })
   client.on('error', error => { console.log(error.message); process.exit(1) })
   client.setFeed(FEED, { development: false })
   await client.check()`,
)

/** Runs that in a folder of its own; answers what went wrong. */
async function install({ writable = true, beforeInstall = '', atQuit = '' } = {}) {
  const place = join(feed.folder, 'place')
  const folder = join(place, 'orvo')
  writeApplication(folder, '1.0.0')
  feed.offer('1.1.0')
  // The child gives up root for another user, who must still be able to write the cache and
  // `started` here.
  chmodSync(feed.folder, 0o777)
  // `replaceAtExit` needs to write to the parent folder too, as the application is moved within
  // it. The application's own folder stays writable, so a refusal can come only from this one.
  chmodSync(place, writable ? 0o777 : 0o555)
  chmodSync(folder, 0o777)
  // Both are program text that the child runs with `new Function`: one before `quitAndInstall`,
  // one just before it exits.
  const steps = { BEFORE_INSTALL: beforeInstall, AT_QUIT: atQuit }
  const own = { FEED: feed.url, KEY: feed.key, CACHE: cache, FOLDER: folder, ...steps }
  const child = spawn(process.execPath, [await installing], {
    // As when the person starts it from there.
    cwd: folder,
    env: { ...process.env, ...own, STARTED: join(feed.folder, 'started') },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // Ends when the child exits, since the shell that waits for that does not hold this output. The
  // moves may still lie ahead, so the tests poll for their result.
  const said = await text(child.stdout)
  // Only root could remove it otherwise.
  chmodSync(place, 0o777)
  return { said, place }
}

/**
 * Throws until an application has written the file; `expect.poll` tries again after that as well.
 */
const lastStarted = () => readFileSync(join(feed.folder, 'started'), 'utf8')

test('the new version takes the place of the old one and starts', async () => {
  const { said, place } = await install()
  expect(said).toBe('')
  await expect.poll(() => lastStarted()).toBe('1.1.0')
  // The old folder is deleted before the new version is started, so it must be gone by now.
  expect(readdirSync(place)).toEqual(['orvo'])
})

test('an update whose archive was cleaned from the cache is fetched again', async () => {
  // Runs after `downloaded`, so the version is ready but its file is not. `new Function` has no
  // `require`, hence `getBuiltinModule`.
  const clean = `process.getBuiltinModule('fs').rmSync(process.env.CACHE, { recursive: true })`
  expect((await install({ beforeInstall: clean })).said).toBe('')
  await expect.poll(() => lastStarted()).toBe('1.1.0')
})

test('the old version comes back and starts when the new one is lost on the way', async () => {
  // At quit the shell is already waiting. Its first move then succeeds, the second finds no
  // `.update`, and the old folder is moved back.
  const lose = `process.getBuiltinModule('fs').rmSync(process.env.FOLDER + '/.update', { recursive: true })`
  const { place } = await install({ atQuit: lose })
  await expect.poll(() => lastStarted()).toBe('1.0.0')
  expect(readdirSync(place)).toEqual(['orvo'])
})

test('where the application cannot be replaced it is not quit', async () => {
  const { said, place } = await install({ writable: false, atQuit: 'console.log("quits")' })
  // The pattern allows a single line, so a `quits` printed after the error would fail it.
  expect(said).toMatch(/^EACCES.*\n$/)
  expect(readdirSync(place)).toEqual(['orvo'])
})
