import { afterEach, expect, test, vi } from 'vitest'
import { OpenAITranscriptionService } from './openai-transcription.ts'

afterEach(() => void vi.restoreAllMocks())

/** The service, the provider's answer to it and the request that it made. */
function connect(
  answer: Response | Error = Response.json({ text: ' Hello. ' }),
  key: string | null = 'sk-voice',
) {
  const asked: Request[] = []
  const keys = { getApiKey: async () => key, noteAnswer: async () => {} }
  const service = new OpenAITranscriptionService(keys, async (url, init) => {
    asked.push(new Request(url, init))
    if (answer instanceof Error) throw answer
    return answer
  })
  return { service, asked }
}

const recording = (mimeType = 'audio/webm', bytes = 3) => ({
  audio: new Uint8Array(bytes),
  mimeType,
  durationMs: 1234.9,
})

test.each([
  ['audio/webm;codecs=opus', 'audio/webm', 'dictation.webm'],
  ['Audio/X-M4A', 'audio/mp4', 'dictation.m4a'],
])('%s is sent as %s', async (mimeType, type, name) => {
  const { service, asked } = connect()
  expect(await service.transcribe(recording(mimeType, 20 * 1024 * 1024))).toEqual({
    text: 'Hello.',
    model: 'gpt-transcribe',
    durationMs: 1234,
  })
  const [request] = asked
  expect(request?.url).toBe('https://api.openai.com/v1/audio/transcriptions')
  expect(request?.headers.get('authorization')).toBe('Bearer sk-voice')
  const form = [...((await request?.formData()) ?? [])]
  expect(form).toEqual([
    ['file', expect.objectContaining({ type, name })],
    ['model', 'gpt-transcribe'],
    ['response_format', 'json'],
  ])
})

test.each([
  ['no sound', recording('audio/webm', 0), 'no_speech'],
  ['a sound too long', recording('audio/webm', 20 * 1024 * 1024 + 1), 'too_large'],
  ['an unknown format', recording('audio/flac'), 'unsupported_format'],
])('%s is not even sent', async (_, input, code) => {
  const { service, asked } = connect()
  await expect(service.transcribe(input)).rejects.toMatchObject({ code })
  expect(asked).toEqual([])
})

test.each<[string, Response | Error, string]>([
  ['a rejected key', new Response('', { status: 401 }), 'invalid_key'],
  ['a limit', new Response('', { status: 429 }), 'rate_limited'],
  ['a file it finds too large', new Response('', { status: 413 }), 'too_large'],
  ['its own failure', new Response('', { status: 500 }), 'provider'],
  ['no JSON', new Response('<html>'), 'provider'],
  ['silence', Response.json({ text: ' \n' }), 'no_speech'],
  ['no answer', new TypeError('fetch failed: Bearer sk-voice'), 'network'],
])('%s is told in a sentence without the key', async (_, answer, code) => {
  const failure = await connect(answer)
    .service.transcribe(recording())
    .catch(error => error)
  expect(failure).toMatchObject({ name: 'AudioTranscriptionError', code })
  expect(JSON.stringify([failure.message, failure.cause])).not.toContain('sk-voice')
})

test('an account without credit is told from a busy service', async () => {
  const error = { message: 'You exceeded your current quota.', code: 'insufficient_quota' }
  const { service } = connect(Response.json({ error }, { status: 429 }))
  await expect(service.transcribe(recording())).rejects.toThrow('Your OpenAI account has no credit left.')
})

test('a key test needs a key that the provider takes', async () => {
  await connect().service.testConnection()
  await expect(connect(new Response('', { status: 403 })).service.testConnection()).rejects.toMatchObject({
    code: 'invalid_key',
  })
  await expect(connect(undefined, null).service.testConnection()).rejects.toMatchObject({
    code: 'missing_key',
  })
})

test('a request that takes too long is no cancellation, and the other way round', async () => {
  const aborted = AbortSignal.abort()
  const cancelled = connect(aborted.reason).service.transcribe({ ...recording(), signal: aborted })
  await expect(cancelled).rejects.toBe(aborted.reason)
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(aborted)
  await expect(connect(aborted.reason).service.transcribe(recording())).rejects.toMatchObject({
    code: 'network',
    message: 'Voice transcription timed out. Try a shorter recording.',
  })
})
