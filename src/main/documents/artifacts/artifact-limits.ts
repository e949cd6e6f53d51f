/** One file: an attachment, a generated file, a preview or a rendered page. */
export const MAX_FILE_BYTES = 10 * 1024 * 1024
/** The files that travel together: those of one message, or an Office file with its previews. */
export const MAX_MESSAGE_BYTES = 25 * 1024 * 1024
export const MAX_OFFICE_PAGES = 100
export const MAX_SOURCE_REFERENCES = 50
