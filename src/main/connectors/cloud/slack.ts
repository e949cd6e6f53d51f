/*
 * Lets the app list channels, read messages and post to Slack through its Web API. The list
 * operations put their input in the query string, posting sends JSON, and all of them pass through
 * one helper that accepts an answer only when Slack marks it ok and otherwise throws a
 * ConnectorError with a sorted code. The lists hand back a cursor, which the caller passes in
 * again for the next page. Timestamps stay strings because Slack uses them to identify messages,
 * with a readable date added beside them.
 */
import * as z from 'zod'
import { CONNECTOR_ORIGINS } from '../../../shared/brand.ts'
import { localTime } from '../../../shared/local-time.ts'
import { redactString } from '../../log/index.ts'
import { ConnectorError } from '../connector-error.ts'
import { integer, NO_INPUT, text } from '../inputs/fields.ts'
import { DATES_NEED_A_TIME, instant, parseInstant } from '../inputs/instant.ts'
import { read, write } from '../operation-table.ts'
import {
  type Fields,
  fieldsOf,
  filledOrNull,
  hasId,
  listOf,
  numberOrNull,
  stringsOf,
} from './answer-fields.ts'
import {
  CloudConnector,
  type CloudConnectorOptions,
  type CloudOperation,
  type CloudService,
} from './cloud-connector.ts'
import type { CloudJsonClient, CloudRequest } from './cloud-json-client.ts'
import { jsonRequest, withQuery } from './requests.ts'

const AUTH_ERRORS = ['invalid_auth', 'not_authed', 'token_expired', 'token_revoked', 'account_inactive']
/** After these, Slack says, part of the request may have been carried out. */
const BREAKDOWNS = ['internal_error', 'fatal_error']

const CHANNEL_ID = text(2, 64).regex(/^[A-Za-z0-9]+$/)
/**
 * Kept as text: turned into a number and back, 1700000000.000100 would lose its last zeros and no
 * longer match the message.
 */
const TIMESTAMP = text(3, 32).regex(/^\d+(\.\d+)?$/)
const CURSOR = text(1, 1000)

/** Slack takes seconds, which a model can hardly reckon, so a date-time will do, too. */
const TIME = z.union(
  [TIMESTAMP, instant().transform(time => String(parseInstant(time) / 1000))],
  'Expected an ISO 8601 date-time.',
)

const OPERATIONS: CloudOperation[] = [
  read('account.get', {
    title: 'Check workspace',
    description: 'Reads the connected Slack workspace and app identity.',
    input: NO_INPUT,
    run: async api => accountResult(await slack(api, '/api/auth.test')),
  }),
  read('channels.list', {
    title: 'List channels',
    description: 'Lists channels the connected Slack app can access.',
    input: z.strictObject({ cursor: CURSOR.optional(), limit: integer(1, 200).default(100) }),
    async run(api, { cursor, limit }) {
      // The types form one string with a comma, since withQuery would turn a list into a repeated
      // name. A missing cursor is left out of the query.
      const query = { exclude_archived: true, limit, types: 'public_channel,private_channel', cursor }
      const page = await slack(api, withQuery('/api/conversations.list', query))
      return {
        channels: listOf(page.channels).map(channelResult).filter(hasId),
        nextCursor: nextCursorOf(page),
      }
    },
  }),
  read('messages.list', {
    title: 'Read channel messages',
    description: `Reads up to 15 recent messages from one channel. ${DATES_NEED_A_TIME}`,
    input: z.strictObject({
      channel: CHANNEL_ID,
      limit: integer(1, 15).default(15),
      cursor: CURSOR.optional(),
      oldest: TIME.optional(),
      latest: TIME.optional(),
    }),
    // The input goes into the query unchanged, so the schema's keys have to be Slack's own
    // parameter names. A date-time for oldest or latest is seconds by now: 2024-01-01T00:00:00Z
    // has become 1704067200.
    async run(api, query) {
      const page = await slack(api, withQuery('/api/conversations.history', query))
      const messages = listOf(page.messages).map(messageResult)
      return {
        messages: messages.filter(({ ts }) => ts !== null),
        nextCursor: nextCursorOf(page),
        hasMore: page.has_more === true,
      }
    },
  }),
  write('messages.send', {
    title: 'Send Slack message',
    description:
      'Posts one message as the app, not as the person. Only <@USER_ID> notifies somebody, "@Ann" does not: never guess the id.',
    input: z.strictObject({ channel: CHANNEL_ID, text: text(1, 40_000), threadTs: TIMESTAMP.optional() }),
    // threadTs is taken out because Slack calls it thread_ts. When it is undefined the member is
    // not sent, and the message goes to the channel instead of a thread.
    async run(api, { threadTs, ...message }) {
      const request = jsonRequest(
        'POST',
        { ...message, thread_ts: threadTs },
        'application/json; charset=utf-8',
      )
      const posted = await slack(api, '/api/chat.postMessage', request)
      return {
        sent: true,
        channel: filledOrNull(posted.channel) ?? message.channel,
        message: messageResult(posted.message),
        ts: filledOrNull(posted.ts),
      }
    },
  }),
]

const SLACK: CloudService = {
  id: 'slack',
  api: { apiBase: CONNECTOR_ORIGINS.slack, errorPrefix: 'SLACK' },
  scopes: ['channels:read', 'channels:history', 'groups:read', 'groups:history', 'chat:write'],
  genericAccountLabel: 'Slack workspace',
  operations: OPERATIONS,
}

export class SlackConnectorAdapter extends CloudConnector {
  constructor(options: CloudConnectorOptions) {
    super(SLACK, options)
  }
}

/** Slack reports most failures inside a successful answer. */
async function slack(api: CloudJsonClient, path: string, request?: CloudRequest): Promise<Fields> {
  const answer = fieldsOf(await api.request(path, request))
  // Anything but a literal true is a failure, an answer without the flag included.
  if (answer.ok === true) return answer
  const error = filledOrNull(answer.error) ?? 'unknown_error'
  // token_revoked gives SLACK_AUTH_FAILED and channel_not_found gives SLACK_REQUEST_FAILED. The
  // error internal_error also gets the second code, but marks the failure as one that may have
  // taken effect.
  const code = AUTH_ERRORS.includes(error) ? 'SLACK_AUTH_FAILED' : 'SLACK_REQUEST_FAILED'
  throw new ConnectorError(code, `Slack request failed: ${redactString(error)}.`, {
    mayHaveTakenEffect: BREAKDOWNS.includes(error),
  })
}

function nextCursorOf(page: Fields): string | null {
  return filledOrNull(fieldsOf(page.response_metadata).next_cursor)
}

function accountResult(account: Fields) {
  return {
    teamId: filledOrNull(account.team_id),
    team: filledOrNull(account.team),
    userId: filledOrNull(account.user_id),
    user: filledOrNull(account.user),
    botId: filledOrNull(account.bot_id),
    url: filledOrNull(account.url),
  }
}

function channelResult(answer: unknown) {
  const channel = fieldsOf(answer)
  return {
    id: filledOrNull(channel.id),
    name: filledOrNull(channel.name),
    private: channel.is_private === true,
    member: channel.is_member === true,
    topic: filledOrNull(fieldsOf(channel.topic).value),
    purpose: filledOrNull(fieldsOf(channel.purpose).value),
  }
}

/**
 * A message posted by an app may carry no user, so the bot's id takes its place. ts counts seconds
 * and localTime gets milliseconds: 1700000000.5 becomes 1700000000500. Without ts the date is null
 * too, and messages.list drops the message.
 */
function messageResult(answer: unknown) {
  const message = fieldsOf(answer)
  const ts = filledOrNull(message.ts)
  return {
    ts,
    date: ts && localTime(Number(ts) * 1000),
    threadTs: filledOrNull(message.thread_ts),
    user: filledOrNull(message.user) ?? filledOrNull(message.bot_id),
    text: filledOrNull(message.text),
    files: stringsOf(listOf(message.files).map(file => fieldsOf(file).name)),
    replyCount: numberOrNull(message.reply_count) ?? 0,
  }
}
