/**
 * One text for one value, whatever the order of its members: the form of RFC 8785. Members without a value
 * are left out, big integers become texts, and what JSON has no form for becomes null.
 */
export function canonicalJson(value: unknown): string {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return JSON.stringify(value)
    case 'number':
      // Numbers print as the scheme demands, -0 and those that are not finite included.
      return JSON.stringify(value)
    case 'bigint':
      return `"${value}"`
    case 'object':
      if (value === null) return 'null'
      return Array.isArray(value) ? canonicalList(value) : canonicalRecord(value)
    default:
      return 'null'
  }
}

function canonicalList(items: readonly unknown[]): string {
  return `[${Array.from(items, canonicalJson).join(',')}]`
}

function canonicalRecord(record: object): string {
  // Without a comparison, texts sort by their UTF-16 code units, as the scheme wants.
  const members = Object.entries(record)
    .filter(([, value]) => value !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, value]) => `${JSON.stringify(key)}:${canonicalJson(value)}`)
  return `{${members.join(',')}}`
}
