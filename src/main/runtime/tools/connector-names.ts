import type { ToolArguments } from './tool-arguments.ts'

/** The members of an operation's input that hold an id. All others are shown just as they will be sent. */
const HOLDS_ID = /^channel$|Id$/
const MAX_NAME_CHARS = 80

/**
 * What connected apps call the things behind their ids. Nobody can tell by "C024BE91L" which channel a message goes to,
 * but the agent has mostly just read the channel's name beside that id, so that the card can show it.
 */
export class ConnectorNames {
  /** By connector and id. */
  readonly #names = new Map<string, string>()

  remember(connectorId: string, result: unknown): void {
    if (typeof result !== 'object' || result === null) return
    // Linear takes either for an issue, and people use its identifier, as "ENG-7".
    const { id, identifier, name, title } = result as Record<string, unknown>
    const given = name ?? title
    for (const key of [id, identifier]) {
      if (typeof key === 'string' && typeof given === 'string' && given !== key)
        this.#names.set(keyOf(connectorId, key), shortened(given))
    }
    for (const member of Object.values(result)) this.remember(connectorId, member)
  }

  /** Other people choose these names, so each stands before its id and never in place of it. */
  addTo(connectorId: string, input: ToolArguments): ToolArguments {
    const shown = Object.entries(input).map(([member, value]) => {
      const name = HOLDS_ID.test(member) && this.#names.get(keyOf(connectorId, value))
      return [member, name ? `${name} (${value})` : value]
    })
    return Object.fromEntries(shown)
  }
}

const keyOf = (connectorId: string, id: unknown): string => `${connectorId} ${id}`

const shortened = (name: string): string =>
  [...name.replace(/[\s\p{Cc}]+/gu, ' ').trim()].slice(0, MAX_NAME_CHARS).join('')
