/** XML 1.0 has no way at all to write these. With the flag "u" a surrogate matches only without its other half. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
const FORBIDDEN = /[\x00-\x08\x0b\x0c\x0e-\x1f\ud800-\udfff\ufffe\uffff]/gu

/** One such character makes a file that no Office program opens, so each becomes a space. */
export const withoutForbiddenCharacters = (text: string): string => text.replace(FORBIDDEN, ' ')

export const escapeXml = (text: string): string =>
  text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&apos;')
