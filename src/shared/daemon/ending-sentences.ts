/** What the daemon itself says of a turn that ended early. The person reads it as it is. */
export const ENDING_SENTENCES = {
  stopped: 'Stopped safely. You can continue from this thread.',
  timedOut: 'The turn stopped at its 10-minute safety limit.',
  restarted: 'The execution runtime restarted before this turn finished. Send again to continue.',
  /** A Mission continues by itself. */
  missionRestarted: 'The execution runtime restarted before this turn finished.',
} as const

export const isEndingSentence = (text: string): boolean =>
  Object.values<string>(ENDING_SENTENCES).includes(text)
