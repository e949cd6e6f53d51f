/**
 * One text for one value, whatever the order of its members: the form of RFC 8785. Members without a value
 * are left out, big integers become texts, and what JSON has no form for becomes null.
 */
export function canonicalJson(value: unknown): string {
  if (typeof value === 'bigint') return `"${value}"`
  if (typeof value === 'object' && value !== null)
    return Array.isArray(value) ? `[${Array.from(value, canonicalJson).join(',')}]` : canonicalRecord(value)
  // Texts and numbers print as the scheme demands, -0 and those that are not finite included.
  return JSON.stringify(value) ?? 'null'
}

function canonicalRecord(record: object): string {
  const values = record as Record<string, unknown>
  let members = ''
  // Without a comparison, texts sort by their UTF-16 code units, as the scheme wants.
  for (const key of Object.keys(values).sort()) {
    if (values[key] === undefined) continue
    members += `${members && ','}${JSON.stringify(key)}:${canonicalJson(values[key])}`
  }
  return `{${members}}`
}
