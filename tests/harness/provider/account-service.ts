import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ProviderBlock } from '../../../src/agentd/contracts.ts'
import type { AccountAllowance } from '../../../src/shared/accounts.ts'
import { CONSENT_HOSTS } from '../../../src/shared/brand.ts'
import type { CloudProviderId } from '../../../src/shared/connections.ts'
import { type Step, streamStep } from './model-script.ts'
import { type RequestBody, refusalOf } from './provider-rules.ts'

export interface SeenRequest {
  /** Method and path, as in "GET /api/account". */
  route: string
  headers: IncomingMessage['headers']
  body: unknown
}

/** Writes one whole answer, or as much of it as a fault lets through. */
export type Answer = (response: ServerResponse) => unknown

export interface AccountService {
  /** For `ORVO_ACCOUNT_ORIGIN`. */
  readonly origin: string
  /** Everything that was asked, in order. */
  readonly seen: SeenRequest[]
  /** What the model was sent. */
  readonly asked: RequestBody[]
  /** Spent by hand: the service meters nothing by itself. */
  readonly allowance: AccountAllowance
  /** Answers a session that is signed in, without the mail. */
  session(): string
  /** The person opens the link in the mail: whoever polls is signed in. */
  openMail(): void
  /** The person finishes a provider's consent page: the service has a connection, until it is told to end it. */
  consent(provider: CloudProviderId, accountLabel?: string): void
  /** Adds what the model answers next, one for each request. */
  model(...answers: (Step | Answer)[]): void
  /** The next request of this route gets this answer in place of the usual one. */
  answerOnce(route: string, answer: Answer): void
  end(): Promise<void>
}

/**
 * Plays the account service on loopback, with its cloud connections, its model endpoint and that endpoint's event
 * stream. It asks for a session like the true one. Follow it with `onTestFinished(service.end)`.
 */
export async function startAccountService(): Promise<AccountService> {
  const seen: SeenRequest[] = []
  const asked: RequestBody[] = []
  const allowance = {
    allowanceMicroUsd: 20_000_000,
    spentMicroUsd: 0,
    remainingMicroUsd: 20_000_000,
    exhausted: false,
  }
  const script: (Step | Answer)[] = []
  const exceptions = new Map<string, Answer[]>()
  const sessions = new Set<string>()
  const signIns = new Map<unknown, { email: unknown; approved: boolean }>()
  const connections = new Map<unknown, object>()
  /** By the id of each web search: the session that paid for it. What it found is encrypted for that one. */
  const searches = new Map<unknown, unknown>()
  const noConnection = fails(404, 'No such connection.')
  let accessTokens = 0

  function session(): string {
    const token = `orvo-session-${sessions.size + 1}-${'x'.repeat(24)}`
    sessions.add(token)
    return token
  }

  const routes: Record<
    string,
    (body: Record<string, unknown>, isSignedIn: boolean, headers: IncomingMessage['headers']) => Answer
  > = {
    'POST /api/auth/request': ({ email }) => {
      const requestId = `request-${signIns.size + 1}`
      signIns.set(requestId, { email, approved: false })
      return json({ requestId, pollSecret: `secret-of-${requestId}`, expiresInSeconds: 600 })
    },
    'POST /api/auth/poll': ({ requestId, pollSecret }) => {
      const signIn = signIns.get(requestId)
      if (!signIn || pollSecret !== `secret-of-${requestId}`) return json({ state: 'expired' })
      if (!signIn.approved) return json({ state: 'pending' })
      signIns.delete(requestId)
      return json({ state: 'approved', sessionToken: session(), email: signIn.email })
    },
    'GET /api/account': () => json(allowance),
    'POST /api/connect/session': ({ provider }) =>
      json({ url: `https://${CONSENT_HOSTS[0]}/?for=${provider}` }),
    'GET /api/connect/status': (_, isSignedIn) =>
      json({ available: true, connections: isSignedIn ? [...connections.values()] : [] }),
    // These two act only when they answer, so that a request which `answerOnce` takes changes nothing.
    'POST /api/connect/token':
      ({ provider }) =>
      response => {
        if (!connections.has(provider)) return noConnection(response)
        return json({
          accessToken: `${provider}-access-${++accessTokens}`,
          expiresAtMs: Date.now() + 3_600_000,
        })(response)
      },
    'POST /api/connect/disconnect':
      ({ provider }) =>
      response =>
        (connections.delete(provider) ? json({}) : noConnection)(response),
    'GET /v1/models': () => json({ data: [], has_more: false, first_id: null, last_id: null }),
    'POST /v1/messages': (body, _, headers) => {
      const request = body as unknown as RequestBody
      asked.push(request)
      const beta = headers['anthropic-beta']
      if (beta === '') return fails(400, 'Unexpected value(s) `` for the `anthropic-beta` header.')
      if (allowance.exhausted) return fails(402, 'The included usage is spent.')
      const refusal = refusalOf(request, String(beta).split(','))
      if (refusal) return fails(refusal.status, refusal.message)
      const payer = headers['x-api-key']
      const isForeign = ({ type, tool_use_id: id }: ProviderBlock) =>
        type === 'web_search_tool_result' && (searches.get(id) ?? payer) !== payer
      if (request.messages.some(({ content }) => content.some(isForeign))) {
        return fails(400, 'Invalid `encrypted_content` in `search_result` block')
      }
      const answer = script.shift()
      if (!answer) return fails(400, 'The script has no further step.')
      if (typeof answer === 'function') return answer
      for (const part of answer) if ('id' in part) searches.set(part.id, payer)
      return streams(answer)
    },
  }
  const open = new Set(['POST /api/auth/request', 'POST /api/auth/poll', 'GET /api/connect/status'])

  const server = createServer(async (request, response) => {
    const route = `${request.method} ${request.url?.split('?')[0]}`
    const sent = await text(request)
    const body = sent ? JSON.parse(sent) : {}
    seen.push({ route, headers: request.headers, body })
    const exception = exceptions.get(route)?.shift()
    const isSignedIn = sessions.has(String(request.headers['x-api-key']))
    const usual =
      isSignedIn || open.has(route)
        ? routes[route]?.(body, isSignedIn, request.headers)
        : fails(401, 'No such session.')
    await (exception ?? usual ?? fails(404, 'No such route.'))(response)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')

  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    seen,
    asked,
    allowance,
    session,
    openMail() {
      for (const signIn of signIns.values()) signIn.approved = true
    },
    consent(provider, accountLabel) {
      connections.set(provider, { provider, accountLabel, connectedAt: Date.now() })
    },
    model: (...answers) => void script.push(...answers),
    answerOnce(route, answer) {
      exceptions.set(route, [...(exceptions.get(route) ?? []), answer])
    },
    async end() {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}

export const json =
  (body: object, status = 200): Answer =>
  response =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  // The account service's own word; the provider says "billing_error".
  402: 'allowance_spent',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  504: 'timeout_error',
  529: 'overloaded_error',
}

/** An answer of the provider's that is an error: 429 for a rate limit, 529 for overload. */
export const fails =
  (status: number, message: string, headers: Record<string, string> = {}): Answer =>
  response => {
    const error = { type: ERROR_TYPES[status] ?? 'api_error', message }
    response
      .writeHead(status, { 'content-type': 'application/json', 'request-id': 'req_1', ...headers })
      .end(JSON.stringify({ type: 'error', error, request_id: 'req_1' }))
  }

/** Functions of the step run while it is streamed, and the rest of it waits for them. */
export const streams =
  (step: Step): Answer =>
  async response => {
    for await (const event of streamStep(step)) send(response, event)
    response.end()
  }

/** The step's events come at an even pace, so many a second. */
export const paced =
  (step: Step, perSecond: number): Answer =>
  async response => {
    const started = performance.now()
    let sent = 0
    for await (const event of streamStep(step)) {
      const early = started + (1000 * sent++) / perSecond - performance.now()
      if (early >= 1) await sleep(early)
      if (response.destroyed) return
      send(response, event)
    }
    response.end()
  }

/** The answer stops after so many events: the connection breaks, or ends as if all had been said. */
export const breaksOff =
  (step: Step, events: number, how: 'destroy' | 'end' = 'destroy'): Answer =>
  async response => {
    let left = events
    for await (const event of streamStep(step)) if (left-- > 0) send(response, event)
    // What was sent has to be on its way before the connection goes.
    response.write('', () => response[how]())
  }

/** The model declines to go on after this step. */
export const declines =
  (step: Step, details?: { category: string; explanation: string }): Answer =>
  async response => {
    const delta = {
      stop_reason: 'refusal',
      ...(details && { stop_details: { type: 'refusal', ...details } }),
    }
    for await (const event of streamStep(step))
      send(response, 'delta' in event && !('index' in event) ? { ...event, delta } : event)
    response.end()
  }

function send(response: ServerResponse, event: object): void {
  if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' })
  response.write(`event: ${'type' in event && event.type}\ndata: ${JSON.stringify(event)}\n\n`)
}
