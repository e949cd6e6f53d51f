/*
 * Signs a person in by a link sent to their email address. Sending it returns a handle, which is
 * put in the query cache together with the address. While that entry is there, the form gives way
 * to a notice and the handle is polled. Approval clears the entry and reports the address upwards;
 * expiry clears it and brings the form back with a message.
 */
import { queryOptions, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { SignInHandle } from '../../../shared/accounts.ts'
import { BusyButton } from '../kit/buttons/busy-button.tsx'
import { Button } from '../kit/buttons/button.tsx'
import { Input } from '../kit/fields/input.tsx'
import { mutatePath } from '../link/index.ts'
import { AccountHeading } from './account-heading.tsx'
import { usePollForApproval } from './use-poll-for-approval.ts'

const EMAIL_ADDRESS = /^[^\s@]+@[^\s@.]+(\.[^\s@.]+)+$/

interface PendingSignIn {
  email: string
  handle: SignInHandle
}

/** Kept apart from the form: the person may change the screen before they open the link. */
const PENDING_SIGN_IN = queryOptions<PendingSignIn | null>({
  queryKey: ['pending-sign-in'],
  queryFn: skipToken,
  gcTime: Infinity,
})

/** Sends a link to the person's address, and waits until they have opened it somewhere. */
export function SignInForm({ onSignedIn }: { onSignedIn: (email: string) => void }) {
  const cache = useQueryClient()
  const { data: pending } = useQuery(PENDING_SIGN_IN)
  // Writing to the cache is the only way this entry gets a value, as its query has no fetcher. It
  // is cleared with null because setQueryData ignores undefined.
  const setPending = (signIn: PendingSignIn | null) => cache.setQueryData(PENDING_SIGN_IN.queryKey, signIn)
  // Read once, on mount: whoever comes back while a link is pending and then chooses a different
  // address finds the old one filled in.
  const [typed, setTyped] = useState(pending?.email ?? '')
  const [expired, setExpired] = useState(false)
  const send = useMutation({
    mutationFn: (email: string) => mutatePath('account.requestSignIn', { email }),
    // The address is the one the request was made with, even if the field has been edited since.
    onSuccess(handle, email) {
      setExpired(false)
      setPending({ email, handle })
    },
  })
  usePollForApproval(pending?.handle, {
    // The entry is cleared first, so that a form opened later does not start out waiting for a
    // link already used.
    onApproved({ email }) {
      setPending(null)
      onSignedIn(email)
    },
    onExpired() {
      setPending(null)
      setExpired(true)
    },
  })

  if (pending) {
    return (
      <div className="flex flex-col items-start gap-3">
        <div role="status">
          <AccountHeading title="Check your email">
            A sign-in link is on its way to {pending.email}. Open it and come back — this window signs itself
            in.
          </AccountHeading>
        </div>
        <Button variant="outline" size="sm" onClick={() => setPending(null)}>
          Use a different address
        </Button>
      </div>
    )
  }

  const email = typed.trim()
  // Also false while a request is under way, so a second submit cannot send another link.
  const canSend = EMAIL_ADDRESS.test(email) && !send.isPending
  return (
    <div className="flex flex-col gap-3">
      <AccountHeading>
        Sign in with your email to start working right away. No API key, no card.
      </AccountHeading>
      <form
        noValidate
        className="flex gap-2"
        onSubmit={event => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault()
          if (canSend) send.mutate(email)
        }}
      >
        <Input
          type="email"
          aria-label="Email address"
          autoComplete="email"
          spellCheck={false}
          placeholder="you@example.com"
          value={typed}
          onChange={event => setTyped(event.target.value)}
        />
        <BusyButton
          type="submit"
          disabled={!canSend}
          className="h-9"
          busy={send.isPending}
          busyLabel="Sending…"
        >
          Send link
        </BusyButton>
      </form>
      {expired && (
        <p role="status" className="text-muted-foreground text-ui">
          That link expired before it was opened. Send another.
        </p>
      )}
      {send.error && (
        <p role="alert" className="text-destructive text-ui">
          {send.error.message || 'The sign-in email could not be sent.'}
        </p>
      )}
    </div>
  )
}
