import type { CloudRequest } from './cloud-json-client.ts'

type QueryValue = string | number | boolean | undefined | readonly string[]

/** The path with a form-encoded query. Absent values are left out, and a list repeats its name. */
export function withQuery(path: string, query: Record<string, QueryValue>): string {
  const pairs = Object.entries(query).flatMap(([name, value]) =>
    [value ?? []].flat().map((entry): [string, string] => [name, String(entry)]),
  )
  return `${path}?${new URLSearchParams(pairs)}`
}

/** Members that are `undefined` are not sent. */
export const jsonRequest = (
  method: 'POST' | 'PATCH',
  body: object,
  contentType = 'application/json',
): CloudRequest => ({ method, headers: { 'Content-Type': contentType }, body: JSON.stringify(body) })
