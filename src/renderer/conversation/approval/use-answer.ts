import { useMutation } from '@tanstack/react-query'
import type { ApprovalResponse, PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { APPROVAL_REFUSED_FALLBACK, respondToApproval } from '../../foundation/approvals/index.ts'
import { toast } from '../../foundation/kit/feedback/toaster.tsx'
import { returnToMessageField } from '../../foundation/message-field.ts'

/** Gives the person's answer to a card. `failure` says why the last one was not taken. */
export function useAnswer({ requestId, fingerprint, held }: PresentedApproval, confirmation: string) {
  const { mutate, isPending, data, error } = useMutation({
    mutationFn: (decision: ApprovalResponse['decision']) =>
      respondToApproval(requestId, fingerprint, decision, confirmation),
    onSuccess({ accepted }) {
      // The card is about to go.
      if (accepted) returnToMessageField()
      // A held question that has expired goes too, and would look as if it had been answered.
      else if (held) toast.error(APPROVAL_REFUSED_FALLBACK)
    },
  })
  const refusal = data?.accepted === false ? data.reason || APPROVAL_REFUSED_FALLBACK : undefined
  return { answer: mutate, isPending, failure: refusal ?? error?.message }
}
