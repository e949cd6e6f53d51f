import type { Scheme } from '../../contract.ts'
import { log } from '../../log.ts'

/**
 * DevTools cannot register a scheme, so the interface really lives at https://app/, a secure context with every web
 * API. Everyone outside this folder knows it as app://app/; these two functions translate at the border.
 */
export const toEngineUrl = (url: string) => replaceOrigin(url, 'app://app', 'https://app')
export const toPublicUrl = (url: string) => replaceOrigin(url, 'https://app', 'app://app')

function replaceOrigin(url: string, from: string, to: string): string {
  const rest = url.slice(from.length)
  return url.startsWith(from) && (rest === '' || '/?#'.includes(rest.charAt(0))) ? to + rest : url
}

type Handler = Parameters<Scheme['serve']>[0]
type Change = Parameters<Scheme['rewriteHeaders']>[1]
type Answer = Awaited<ReturnType<Handler>>

export class AppScheme implements Scheme {
  #handler: Handler | undefined
  readonly #changes = new Map<string, Change>()

  serve(handler: Handler): () => void {
    this.#handler = handler
    return () => {
      if (this.#handler === handler) this.#handler = undefined
    }
  }

  rewriteHeaders(origin: string, change: Change): void {
    this.#changes.set(origin, change)
  }

  /** The answer to a request of the interface's page, or null when nobody serves it. */
  async answer(method: string, url: string): Promise<Answer | null> {
    if (!this.#handler) return null
    try {
      return await this.#handler({ method, url: toPublicUrl(url) })
    } catch (error) {
      log('error', 'platform.scheme_failed', { error })
      return { status: 500, headers: {}, body: new Uint8Array() }
    }
  }

  /** How the headers of a document from this address are to be changed, if at all. */
  changeFor(url: string): Change | undefined {
    return this.#changes.size > 0 ? this.#changes.get(new URL(url).origin) : undefined
  }
}
