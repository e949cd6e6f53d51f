/**
 * The key by which a shortcut is known, in lower case. On Linux `key` is "с" where a Russian keyboard has its C, but
 * `keyCode` is that of the Latin letter in every layout. On a Mac `key` is the Latin letter while Command is down.
 */
export const shortcutKey = ({ key, keyCode }: { key: string; keyCode: number }, isMac: boolean): string =>
  (!isMac && keyCode >= 65 && keyCode <= 90 ? String.fromCharCode(keyCode) : key).toLowerCase()
