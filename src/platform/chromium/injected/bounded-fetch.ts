// Both come from the wrapper in `fetch-resource.ts`.
declare const request: { url: string; maxBytes: number; timeoutMs: number }
declare const respond: (answer: Promise<unknown>) => void

respond(boundedFetch(request))

/** `base64` is null for a body that is longer than the limit. */
async function boundedFetch({ url, maxBytes, timeoutMs }: typeof request) {
  const response = await fetch(url, { signal: AbortSignal.timeout(timeoutMs) })
  const head = { status: response.status, type: response.headers.get('content-type') ?? '' }
  const reader = response.body?.getReader()
  let bytes = ''
  for (let chunk = await reader?.read(); chunk?.value; chunk = await reader?.read()) {
    if (bytes.length + chunk.value.length > maxBytes) {
      await reader?.cancel()
      return { ...head, base64: null }
    }
    for (const byte of chunk.value) bytes += String.fromCharCode(byte)
  }
  return { ...head, base64: btoa(bytes) }
}

export {}
