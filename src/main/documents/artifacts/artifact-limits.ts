/** One file: an attachment, a generated file, a preview or a rendered page. */
export const MAX_FILE_BYTES = 10 * 1024 * 1024
/** The files that travel together: those of one message, or an Office file with its previews. */
export const MAX_MESSAGE_BYTES = 25 * 1024 * 1024
export const MAX_OFFICE_PAGES = 100
export const MAX_SOURCE_REFERENCES = 50
/** The model looks at no more of a picture, so a larger one goes to it as a smaller copy. */
export const MAX_PICTURE_SIDE = 1600
/** The provider takes 5 MB of a picture's base64 text. */
export const MAX_PICTURE_BYTES = (5 * 1024 * 1024 * 3) / 4
