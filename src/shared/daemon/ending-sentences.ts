/** What the daemon itself says of a turn that ended early. The person reads it as it is. */
export const ENDING_SENTENCES = {
  stopped: 'Stopped safely. You can continue from this thread.',
  timedOut: 'The turn stopped at its 10-minute safety limit.',
  restarted: 'The execution runtime restarted before this turn finished. Send again to continue.',
  /** A Mission continues by itself. */
  missionRestarted: 'The execution runtime restarted before this turn finished.',
  approval_held: 'This turn stopped at a question that is waiting for you.',
  approval_declined: 'This turn stopped because the action it needed was declined.',
  safety_limit: 'This segment reached its safety boundary. The Mission will continue if its limits allow.',
} as const
