import { assertNoVolatileText } from './cache-discipline.ts'

export const BASE_INSTRUCTIONS = ''

export interface DeveloperTexts {
  /** The host's, for every thread. */
  baseInstructions: string
  /** The person's own standing instructions. */
  developerInstructions?: string | undefined
  /** Of a mission only. */
  missionInstructions?: string | undefined
}

/**
 * The thread's own system text, or nothing. Only the host's texts are checked for what changes from turn to turn:
 * a date in the person's instructions stays the same for the thread's life, and they may write what they like.
 */
export function buildDeveloperInstructions(texts: DeveloperTexts): string | undefined {
  const { baseInstructions, developerInstructions, missionInstructions } = texts
  for (const text of [baseInstructions, missionInstructions]) {
    assertNoVolatileText(text ?? '', 'the developer system prompt')
  }
  const given = [baseInstructions, developerInstructions, missionInstructions].filter(text => text?.trim())
  return given.join('\n\n').trim() || undefined
}
