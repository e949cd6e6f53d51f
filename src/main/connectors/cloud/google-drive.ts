/*
 * Lists, reads, creates and replaces text files in Google Drive, and creates folders. File content
 * goes through paths under upload/, metadata through the plain ones, and answers about files end
 * in fileResult, which relies on FILE_FIELDS having been requested. Text is enforced on reading by
 * a UTF-8 check and on writing by taking content as a string. The second adapter shares the id of
 * the first but has no operations, and its invoke always rejects.
 */
import { isUtf8 } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import { BRAND, CONNECTOR_ORIGINS } from '../../../shared/brand.ts'
import { CONNECTOR_LABELS, type ConnectorStatus } from '../../../shared/connections.ts'
import { ConnectorError, ConnectorUnavailableError } from '../connector-error.ts'
import type { ConnectorAdapter } from '../contract.ts'
import { integer, NO_INPUT, PLAIN_ID, text } from '../inputs/fields.ts'
import { refuseMasks } from '../inputs/refuse-masks.ts'
import { read, write } from '../operation-table.ts'
import { fieldsOf, listOf, numberOrNull, stringOrNull } from './answer-fields.ts'
import {
  CloudConnector,
  type CloudConnectorOptions,
  type CloudOperation,
  type CloudService,
} from './cloud-connector.ts'
import type { CloudRequest } from './cloud-json-client.ts'
import { jsonRequest, withQuery } from './requests.ts'

const SCOPE_NOTE = `Files ${BRAND.name} created or that you shared with it`
/**
 * Counted in UTF-8 bytes and not in characters: 600,000 times "é" is 1,200,000 bytes, which is
 * over the limit of 1,048,576.
 */
const MAX_CONTENT_BYTES = 1024 * 1024
const MAX_DOWNLOAD_BYTES = 256 * 1024
/**
 * Drive returns just the fields that are asked for, so whatever fileResult is to read must also be
 * named here.
 */
const FILE_FIELDS = 'id,name,mimeType,modifiedTime,size,webViewLink,parents'
const FOLDER_TYPE = 'application/vnd.google-apps.folder'

/**
 * The two ranges run from the space to "." and from "0" upwards. The gap between them is exactly
 * "/", and tabs and line breaks lie below the space: "notes.txt" passes, "a/b" does not.
 */
const FILE_NAME = text(1, 255).regex(
  /^[ -.0-\uffff]+$/,
  'File names cannot contain slashes or control characters.',
)
/**
 * Shared by creating and updating. The pattern for mimeType admits no line break, semicolon or
 * space, which matters because multipartUpload writes the value straight into a part's header.
 */
const CONTENT = {
  content: z
    .string()
    .refine(value => Buffer.byteLength(value) <= MAX_CONTENT_BYTES, 'Content is limited to 1 MB.'),
  mimeType: text(3, 255)
    .regex(/^[\w.+-]+\/[\w.+-]+$/)
    .default('text/plain'),
}

const OPERATIONS: CloudOperation[] = [
  read('account.get', {
    title: 'Check account',
    description: 'Validates the connection and reads the connected Google account.',
    input: NO_INPUT,
    async run(api) {
      // Drive refuses this request unless it names the fields it wants.
      const about = fieldsOf(await api.request('drive/v3/about?fields=user(displayName,emailAddress)'))
      const user = fieldsOf(about.user)
      return { displayName: stringOrNull(user.displayName), email: stringOrNull(user.emailAddress) }
    },
  }),
  read('files.list', {
    title: 'List files',
    description: `Lists files ${BRAND.name} can see (${SCOPE_NOTE.toLowerCase()}). "nameContains" finds only beginnings of words.`,
    input: z.strictObject({
      nameContains: text(1, 120).optional(),
      pageSize: integer(1, 100).default(30),
      pageToken: text(1, 500).optional(),
    }),
    async run(api, { nameContains, pageSize, pageToken }) {
      // The newest files come first. The file fields are nested in files(...), and nextPageToken
      // has to be requested beside them, or paging would end after the first page.
      const path = withQuery('drive/v3/files', {
        q: driveQuery(nameContains),
        pageSize,
        fields: `nextPageToken,files(${FILE_FIELDS})`,
        orderBy: 'modifiedTime desc',
        pageToken,
      })
      const page = fieldsOf(await api.request(path))
      return { files: listOf(page.files).map(fileResult), nextPageToken: stringOrNull(page.nextPageToken) }
    },
  }),
  read('files.get', {
    title: 'Read file details',
    description: 'Reads metadata for one visible Drive file.',
    input: z.strictObject({ fileId: PLAIN_ID }),
    run: async (api, { fileId }) =>
      fileResult(await api.request(withQuery(`drive/v3/files/${fileId}`, { fields: FILE_FIELDS }))),
  }),
  read('files.download', {
    title: 'Read file content',
    description:
      'Reads one visible text file (up to 256 KB). Google Docs, PDF and Office files cannot be read: the person has to attach them.',
    input: z.strictObject({ fileId: PLAIN_ID }),
    async run(api, { fileId }) {
      const bytes = await api.download(`drive/v3/files/${fileId}?alt=media`, MAX_DOWNLOAD_BYTES)
      // No bytes at all is taken to mean that the limit was exceeded. An empty file still gives an
      // object, which is truthy, and so is returned with empty content.
      if (!bytes) {
        const message = `The file is larger than the ${MAX_DOWNLOAD_BYTES} byte connector limit.`
        throw new ConnectorError('GOOGLE_RESULT_TOO_LARGE', message)
      }
      // This must come before decoding: TextDecoder in its default mode does not fail on invalid
      // bytes but replaces them with U+FFFD, so an image would come back as garbled text.
      if (!isUtf8(bytes)) {
        throw new ConnectorError(
          'GOOGLE_NOT_TEXT',
          'That file is not text; only text files can be read here.',
        )
      }
      // bytes is the size of the download, not the length of content. They differ for non-ASCII
      // text, and for a leading byte order mark, which the decoder removes.
      return { fileId, bytes: bytes.length, content: new TextDecoder().decode(bytes) }
    },
  }),
  write('files.upload', {
    title: 'Create file',
    description:
      'Creates one text file. Any other kind would arrive broken, also as base64: the person has to upload it.',
    allowTaskGrant: true,
    input: z.strictObject({ name: FILE_NAME, ...CONTENT, parentId: PLAIN_ID.optional() }),
    // Name and content go up in one request, so no nameless or empty file is left behind if a
    // second one fails. Without parentId, parents is undefined, JSON leaves it out, and Drive puts
    // the file into the top folder.
    async run(api, { name, content, mimeType, parentId }) {
      const path = withQuery('upload/drive/v3/files', { uploadType: 'multipart', fields: FILE_FIELDS })
      const metadata = { name, mimeType, parents: parentId && [parentId] }
      return fileResult(await api.request(path, multipartUpload(metadata, mimeType, content)))
    },
  }),
  write('files.update', {
    title: 'Update file',
    description: 'Replaces the content of one visible text file.',
    allowTaskGrant: true,
    input: z.strictObject({ fileId: PLAIN_ID, ...CONTENT }),
    check: ({ content }) => refuseMasks(content),
    // uploadType=media sends nothing but the content, so the name and the folder stay as they are.
    // The body replaces everything in the file and must therefore be the full text. An omitted
    // mimeType has already become "text/plain" and is sent as such.
    async run(api, { fileId, content, mimeType }) {
      const path = withQuery(`upload/drive/v3/files/${fileId}`, { uploadType: 'media', fields: FILE_FIELDS })
      const request = { method: 'PATCH', headers: { 'Content-Type': mimeType }, body: content }
      return fileResult(await api.request(path, request))
    },
  }),
  write('folders.create', {
    title: 'Create folder',
    description: 'Creates one Drive folder.',
    allowTaskGrant: true,
    input: z.strictObject({ name: FILE_NAME, parentId: PLAIN_ID.optional() }),
    // To Drive a folder is a file of a special type without content, which is why this posts plain
    // metadata and not an upload.
    async run(api, { name, parentId }) {
      const request = jsonRequest('POST', { name, mimeType: FOLDER_TYPE, parents: parentId && [parentId] })
      return fileResult(await api.request(withQuery('drive/v3/files', { fields: FILE_FIELDS }), request))
    },
  }),
]

const GOOGLE_DRIVE: CloudService = {
  id: 'google-drive',
  api: {
    apiBase: CONNECTOR_ORIGINS.google,
    errorPrefix: 'GOOGLE',
    // Far more than a page of files takes: this only ends an answer that never would.
    maxResponseBytes: 32 * 1024 * 1024,
    vendorName: 'Google',
    invalidBaseCode: 'INVALID_GOOGLE_API',
  },
  scopes: [SCOPE_NOTE],
  genericAccountLabel: 'Google account',
  operations: OPERATIONS,
}

export class GoogleDriveConnectorAdapter extends CloudConnector {
  constructor(options: CloudConnectorOptions) {
    super(GOOGLE_DRIVE, options)
  }

  protected override describeUnknown(operation: string): string {
    return `Unknown Google Drive operation "${operation}".`
  }
}

/** Takes Drive's place in a build without an account service, to tell the person why it is missing. */
export class GoogleDriveUnavailableAdapter implements ConnectorAdapter {
  /**
   * The same id as the working adapter, so callers find this one under the usual name.
   */
  readonly id = GOOGLE_DRIVE.id
  readonly label = CONNECTOR_LABELS['google-drive']
  readonly operations = []
  readonly #reason = `Google Drive needs an ${BRAND.name} account, which this build does not offer.`

  /**
   * Resolves with the reason instead of rejecting, so that a status display can show it like any
   * other state.
   */
  async status(): Promise<ConnectorStatus> {
    return { id: this.id, label: this.label, state: 'unavailable', scopes: [], reason: this.#reason }
  }

  /**
   * Accepts any input, which leaves it to invoke to fail with the actual reason and not with a
   * complaint about the input.
   */
  assertInput(): void {}

  async invoke(): Promise<never> {
    throw new ConnectorUnavailableError(this.id, this.#reason)
  }

  /**
   * Nothing is ever connected here, so revoking succeeds without doing anything.
   */
  async revoke(): Promise<void> {}
}

/**
 * Files in the trash are left out in both cases. Quotes and backslashes are escaped in a single
 * pass, so the backslashes it adds are not escaped again: Bob's becomes 'Bob\'s'. Unescaped, the
 * quote would end the text early and the rest would be read as query syntax.
 */
function driveQuery(nameContains: string | undefined): string {
  if (!nameContains) return 'trashed=false'
  return `trashed=false and name contains '${nameContains.replace(/[\\']/g, '\\$&')}'`
}

/**
 * Builds a multipart/related body by hand. Drive expects the metadata as the first part and the
 * content as the second, so their order matters. The boundary is random for each upload because a
 * line of the content that matched it would cut the file short. The two hyphens after the last
 * boundary mark the end.
 */
function multipartUpload(metadata: object, mediaType: string, content: string): CloudRequest {
  const boundary = `orvo-${randomUUID().replaceAll('-', '')}`
  const part = (type: string, body: string) => `--${boundary}\r\nContent-Type: ${type}\r\n\r\n${body}\r\n`
  const parts = [part('application/json; charset=UTF-8', JSON.stringify(metadata)), part(mediaType, content)]
  return {
    method: 'POST',
    headers: { 'Content-Type': `multipart/related; boundary=${boundary}` },
    body: `${parts.join('')}--${boundary}--\r\n`,
  }
}

/**
 * A size of "2048" becomes 2048. Folders have no size, so parsing gives NaN there, and
 * numberOrNull decides what becomes of it.
 */
function fileResult(answer: unknown) {
  const file = fieldsOf(answer)
  return {
    id: stringOrNull(file.id),
    name: stringOrNull(file.name),
    mimeType: stringOrNull(file.mimeType),
    modifiedTime: stringOrNull(file.modifiedTime),
    // Drive sends it as a decimal text.
    sizeBytes: numberOrNull(Number.parseInt(String(file.size), 10)),
    webViewLink: stringOrNull(file.webViewLink),
    isFolder: file.mimeType === FOLDER_TYPE,
  }
}
