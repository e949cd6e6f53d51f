import type { ItemOf } from '../../../shared/daemon/thread-items.ts'
import { COPY } from '../../foundation/copy/index.ts'

/** Why the system started the turn; null for a message that the person or another task wrote. */
export function systemTurnLine({ parts }: ItemOf<'userMessage'>): string | null {
  const texts = parts.filter(part => part.type === 'text')
  switch (texts.find(({ origin }) => origin)?.origin) {
    case undefined:
    case 'task':
      return null
    case 'approval_approved':
      return COPY.approvals.resumedApproved
    case 'approval_declined':
      return COPY.approvals.resumedDeclined
    default: {
      const [, work = ''] = texts
        .map(({ text }) => text)
        .join(' ')
        .split('Remaining:')
      return COPY.mission.continued(work.trim())
    }
  }
}
