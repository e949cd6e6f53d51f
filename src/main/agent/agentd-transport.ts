import type { Utility } from '../../platform/contract.ts'

/** The daemon cannot be reached; nothing is said about whether it ever will be again. */
export class AgentdUnavailableError extends Error {
  override readonly name = 'AgentdUnavailableError'

  constructor(message = 'agentd is not available') {
    super(message)
  }
}

/** Carries whole frames to one daemon process and back. */
export interface AgentdTransport {
  /** Throws once the transport is closed. */
  write(line: string): void
  onLine(listener: (line: string) => void): void
  onClose(listener: () => void): void
  close(): void
}

/** Ends with its process. Closing it does not end the process. */
export function utilityTransport(child: Utility): AgentdTransport {
  const lineListeners: ((line: string) => void)[] = []
  const closeListeners: (() => void)[] = []
  let unsent: string[] = []
  let closed = false

  const close = () => {
    if (closed) return
    closed = true
    stopReading()
    for (const listener of closeListeners) listener()
  }
  const post = () => {
    child.post(unsent.join('\n'))
    unsent = []
  }
  const stopReading = child.on('message', text => {
    const line = text.trimEnd()
    for (const listener of lineListeners) listener(line)
  })
  child.once('ended', close)

  return {
    write(line) {
      if (closed) throw new AgentdUnavailableError('The agent runtime transport is closed.')
      // Frames written in one turn of the event loop are batched: a message costs far more than its bytes.
      if (unsent.push(line) === 1) process.nextTick(post)
    },
    onLine: listener => void lineListeners.push(listener),
    onClose: listener => void closeListeners.push(listener),
    close,
  }
}
