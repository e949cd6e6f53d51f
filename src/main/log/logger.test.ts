import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { LogSink } from './log-sink.ts'
import { createLogger, flushLogs, initLogging } from './logger.ts'
import { serializeError } from './serialize-error.ts'

const quiet = () => {
  vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
}
let folder: string
let file: string
const lines = (path = file) =>
  readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .map(line => JSON.parse(line))

describe('a logger', () => {
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'orvo-log-'))
    file = join(folder, 'logs', 'main.log')
    quiet()
    createLogger('early').info('boot.early', { kept: 1 })
    vi.restoreAllMocks()
    await initLogging({ file, minLevel: 'debug' })
  })
  afterAll(() => rmSync(folder, { recursive: true, force: true }))

  test('writes one line for each call, also for those made before the log was open', async () => {
    const log = createLogger('boot').child('window')
    log.info('approval', { n: 1, none: undefined })
    log.info('has.no_fields', { none: undefined })
    log.warn('has.secret', { text: `sk-${'a'.repeat(20)} ${'b '.repeat(5000)}` })
    log.error('has.failed')
    log.debug(`a.${'b'.repeat(63)}`)
    log.info('not.json', { big: 1n })
    const ms = log.timing('took.time', Date.now() - 1000, { step: 'x' })
    await flushLogs()

    const scope = 'boot.window'
    const t = expect.any(Number)
    expect(lines()).toEqual([
      { t, level: 'info', scope: 'early', event: 'boot.early', fields: { kept: 1 } },
      { t, level: 'info', scope, event: 'log.invalid_event_code', fields: { n: 1 } },
      { t, level: 'info', scope, event: 'has.no_fields' },
      { t, level: 'warn', scope, event: 'has.secret', fields: { text: expect.any(String) } },
      { t, level: 'error', scope, event: 'has.failed', err: { name: 'NonError', message: 'null' } },
      { t, level: 'debug', scope, event: 'log.invalid_event_code' },
      { t, level: 'info', scope, event: 'not.json', fields: { big: '1n' } },
      { t, level: 'info', scope, event: 'took.time', fields: { step: 'x', ms } },
    ])
    const { text } = lines()[3].fields
    expect([text.length, text.startsWith('<redacted> b')]).toEqual([4000, true])
  })
})

describe('the sink', () => {
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'orvo-log-'))
    file = join(folder, 'main.log')
  })
  afterEach(() => {
    vi.restoreAllMocks()
    rmSync(folder, { recursive: true, force: true })
  })
  const record = (event: string, level: 'debug' | 'info' = 'info') => ({ t: 1, level, scope: 's', event })

  test('keeps the first 500 early records and filters them when it opens', async () => {
    quiet()
    const sink = new LogSink()
    for (let n = 0; n < 600; n++) sink.write(record(`${n}`, n % 2 ? 'debug' : 'info'))
    await sink.init({ file })
    await sink.flush()
    expect(lines().map(line => line.event)).toEqual(Array.from({ length: 250 }, (_, n) => `${n * 2}`))
  })

  test('rotates by size and keeps going when the log cannot be written', async () => {
    for (const age of [1, 2, 3, 4]) writeFileSync(`${file}.${age}`, `${age}`)
    writeFileSync(file, 'x'.repeat(200))
    const sink = new LogSink()
    await sink.init({ file, maxBytes: 200 })
    sink.write(record('first'))
    await sink.flush()
    expect(lines()).toMatchObject([{ event: 'first' }])
    expect(readFileSync(`${file}.1`, 'utf8')).toBe('x'.repeat(200))
    expect(readFileSync(`${file}.4`, 'utf8')).toBe('3')
    expect(readdirSync(folder)).toHaveLength(5)

    for (let n = 0; n < 100; n++) sink.write(record('flood'))
    await sink.flush()
    expect(readFileSync(file, 'utf8').length).toBeLessThan(300)

    rmSync(folder, { recursive: true })
    sink.write(record('lost'))
    await sink.flush()
  })
})

test('a long path stays readable, and what looks like base64 does not', () => {
  const path = '/Users/ada/Documents/HarborBakery/website/menus/spring2024'
  const secret = 'q83vEjRWeJCrze8SNFZ4kKvN/xI0VniQq83vEjRWeJCrze8S'
  const { message } = serializeError(new Error(`${path}: ${secret}`))
  expect(message).toBe(`${path}: <redacted>`)
})

test('an error is serialised with its causes, within bounds and without secrets', () => {
  let chain = new Error('0')
  for (let n = 1; n <= 12; n++) chain = new Error(`${n}`, { cause: chain })
  let inner = serializeError(chain)
  for (let n = 0; n < 11; n++) inner = inner.cause as typeof inner
  expect(inner).toEqual({ truncated: 'cause-depth' })

  const own = Object.assign(new Error('Bearer abcdefghijklmnop'), { headers: 'x', errno: -2 })
  own.cause = own
  expect(serializeError(own)).toEqual({
    name: 'Error',
    message: '<redacted>',
    stack: expect.not.stringContaining('abcdefgh'),
    errno: -2,
    cause: { truncated: 'cycle' },
  })

  const many = serializeError(new AggregateError(Array.from({ length: 25 }, () => new Error('e'))))
  expect([(many.errors as unknown[]).length, many.errorsTruncated]).toEqual([20, 25])

  const big = () =>
    new AggregateError(
      Array.from({ length: 20 }, () => new Error('word '.repeat(4000))),
      'big',
    )
  expect(serializeError(big())).toEqual({
    name: 'AggregateError',
    message: 'big',
    truncated: 'size',
    originalBytes: expect.any(Number),
  })
})
