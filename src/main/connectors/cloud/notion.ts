/*
 * Offers Notion pages as search, read, create, append and replace operations, plus a check of the
 * account. Page content travels as Markdown in both directions: reading, appending and replacing
 * share one endpoint per page, and the two edits go through one helper that sends a PATCH. Answers
 * are treated as unknown data and reduced to fixed shapes. The adapter class adds the origin, the
 * version header and the scope labels, and leaves the rest to the shared connector.
 */
import * as z from 'zod'
import { BRAND, CONNECTOR_ORIGINS } from '../../../shared/brand.ts'
import { integer, NO_INPUT, text } from '../inputs/fields.ts'
import { refuseMasks } from '../inputs/refuse-masks.ts'
import { read, write } from '../operation-table.ts'
import { type Fields, fieldsOf, filledOrNull, hasId, listOf, stringsOf } from './answer-fields.ts'
import {
  CloudConnector,
  type CloudConnectorOptions,
  type CloudOperation,
  type CloudService,
} from './cloud-connector.ts'
import type { CloudJsonClient } from './cloud-json-client.ts'
import { jsonRequest } from './requests.ts'

const NOTION_VERSION = '2026-03-11'
const MAX_MARKDOWN_CHARS = 200_000
/** What Notion takes for formatting unless a backslash stands before it. */
const MARKDOWN_SIGNS = /[\\*~`$[\]<>{}|^]/g

/**
 * The id is put into the request path as it is, so the pattern admits nothing but hex digits and
 * dashes: no slash, dot or question mark can change the path. The length covers 32 bare digits as
 * well as the dashed form of 36.
 */
const PAGE_ID = text(32, 40).regex(/^[\da-f-]+$/i)

const OPERATIONS: CloudOperation[] = [
  read('account.get', {
    title: 'Check workspace',
    description: 'Reads the connected Notion bot and workspace identity.',
    input: NO_INPUT,
    run: async api => accountResult(await api.request('/v1/users/me')),
  }),
  read('pages.search', {
    title: 'Search pages',
    description: 'Searches pages explicitly shared with the Notion connection.',
    input: z.strictObject({
      query: text(0, 200).optional(),
      pageSize: integer(1, 100).default(50),
      startCursor: text(1, 2000).optional(),
    }),
    async run(api, { query, pageSize, startCursor }) {
      // An empty query becomes undefined and so drops out of the JSON, as does a missing cursor;
      // the search then covers pages without a term.
      const request = jsonRequest('POST', {
        query: query || undefined,
        filter: { property: 'object', value: 'page' },
        sort: { direction: 'descending', timestamp: 'last_edited_time' },
        page_size: pageSize,
        start_cursor: startCursor,
      })
      const found = fieldsOf(await api.request('/v1/search', request))
      // Entries without an id are dropped, so a result can hold fewer pages than asked for even
      // while hasMore is true.
      return {
        pages: listOf(found.results).map(pageResult).filter(hasId),
        nextCursor: filledOrNull(found.next_cursor),
        hasMore: found.has_more === true,
      }
    },
  }),
  read('pages.read', {
    title: 'Read page',
    description: 'Reads one shared page as Notion-flavored Markdown.',
    input: z.strictObject({ pageId: PAGE_ID }),
    async run(api, { pageId }) {
      const page = fieldsOf(await api.request(`/v1/pages/${pageId}/markdown`))
      return {
        id: filledOrNull(page.id) ?? pageId,
        markdown: filledOrNull(page.markdown) ?? '',
        truncated: page.truncated === true,
        unknownBlockIds: stringsOf(page.unknown_block_ids),
      }
    },
  }),
  write('pages.create', {
    title: 'Create page',
    description: 'Creates one child page.',
    allowTaskGrant: true,
    input: z.strictObject({
      parentPageId: PAGE_ID,
      title: text(1, 500),
      markdown: text(0, MAX_MARKDOWN_CHARS).optional(),
    }),
    async run(api, { parentPageId, title, markdown }) {
      // Notion takes the first heading for the title.
      const heading = `# ${title.replace(MARKDOWN_SIGNS, '\\$&')}`
      // The title A*B becomes the heading # A\*B, so its star stays a star. The body follows after
      // an empty line; without one, or with an empty one, the heading is sent alone.
      const request = jsonRequest('POST', {
        parent: { page_id: parentPageId },
        markdown: markdown ? `${heading}\n\n${markdown}` : heading,
      })
      return pageResult(await api.request('/v1/pages', request))
    },
  }),
  write('pages.append', {
    title: 'Append to page',
    description: 'Adds Markdown to the end of one page.',
    allowTaskGrant: true,
    input: z.strictObject({ pageId: PAGE_ID, markdown: text(1, MAX_MARKDOWN_CHARS) }),
    run: async (api, { pageId, markdown }) => ({
      id: await editPage(api, pageId, { type: 'insert_content', insert_content: { content: markdown } }),
      appended: true,
    }),
  }),
  write('pages.update', {
    title: 'Replace page content',
    description: 'Replaces the content of one page.',
    input: z.strictObject({ pageId: PAGE_ID, markdown: text(0, MAX_MARKDOWN_CHARS) }),
    // A replacement overwrites the old content, so a masked text written back would take the place
    // of the real one.
    check: ({ markdown }) => refuseMasks(markdown),
    run: async (api, { pageId, markdown }) => ({
      id: await editPage(api, pageId, { type: 'replace_content', replace_content: { new_str: markdown } }),
      updated: true,
    }),
  }),
]

const NOTION: CloudService = {
  id: 'notion',
  api: {
    apiBase: CONNECTOR_ORIGINS.notion,
    errorPrefix: 'NOTION',
    headers: { 'Notion-Version': NOTION_VERSION },
  },
  scopes: [`Pages shared with ${BRAND.name}`, 'Read content', 'Insert content', 'Update content'],
  genericAccountLabel: 'Notion workspace',
  operations: OPERATIONS,
}

export class NotionConnectorAdapter extends CloudConnector {
  constructor(options: CloudConnectorOptions) {
    super(NOTION, options)
  }
}

/** Returns the page's id as Notion writes it. */
async function editPage(api: CloudJsonClient, pageId: string, edit: object): Promise<string> {
  // The edit's type also names the member that holds its arguments, so the two must change
  // together.
  const page = fieldsOf(await api.request(`/v1/pages/${pageId}/markdown`, jsonRequest('PATCH', edit)))
  return filledOrNull(page.id) ?? pageId
}

/**
 * The person behind the bot is nested under bot.owner.user; where the owner is not a user,
 * ownerName is null.
 */
function accountResult(answer: unknown) {
  const user = fieldsOf(answer)
  const bot = fieldsOf(user.bot)
  return {
    id: filledOrNull(user.id),
    name: filledOrNull(user.name),
    type: filledOrNull(user.type),
    workspaceName: filledOrNull(bot.workspace_name),
    ownerName: filledOrNull(fieldsOf(fieldsOf(bot.owner).user).name),
  }
}

function pageResult(answer: unknown) {
  const page = fieldsOf(answer)
  return {
    id: filledOrNull(page.id),
    title: pageTitle(page),
    url: filledOrNull(page.url),
    publicUrl: filledOrNull(page.public_url),
    lastEditedTime: filledOrNull(page.last_edited_time),
    inTrash: page.in_trash === true,
  }
}

/** The property that holds the title can have any name, and its text comes in runs. */
function pageTitle(page: Fields): string | null {
  // Runs are joined without a gap: "Road" and "map" give "Roadmap".
  const titles = Object.values(fieldsOf(page.properties))
    .map(fieldsOf)
    .filter(({ type }) => type === 'title')
    .map(({ title }) => stringsOf(listOf(title).map(run => fieldsOf(run).plain_text)).join(''))
  // Empty titles are skipped, and a page with no other gives null.
  return titles.find(Boolean) ?? null
}
