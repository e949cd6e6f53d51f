/*
 * Shows the account that is signed in, what is left of its included usage, and any reason the
 * service gives for a problem. Both buttons change the account through a mutation and then call
 * onChanged, which has the owner read the status again; the new status arrives as a prop, so
 * nothing of it is kept here.
 */
import { useMutation } from '@tanstack/react-query'
import type { AccountStatus } from '../../../shared/accounts.ts'
import { BRAND } from '../../../shared/brand.ts'
import { formatMicroUsd } from '../format/index.ts'
import { BusyButton } from '../kit/buttons/busy-button.tsx'
import { mutatePath } from '../link/index.ts'
import { AccountHeading } from './account-heading.tsx'

export function SignedIn({ status, onChanged }: { status: AccountStatus; onChanged: () => unknown }) {
  const { email, allowance, reason } = status
  const refresh = useMutation({
    mutationFn: () => mutatePath('account.refresh'),
    // The promise from onChanged is returned, so the mutation stays pending, and the button busy,
    // until the status has been read again. If the call fails, onChanged is not run.
    onSuccess: () => onChanged(),
  })
  const signOut = useMutation({
    mutationFn: () => mutatePath('account.signOut'),
    // Once the status read again says signed out, the panel puts the sign-in form in place of this
    // view.
    onSuccess: () => onChanged(),
  })
  return (
    <div className="flex flex-col gap-3">
      <div className="flex items-start justify-between gap-4">
        <AccountHeading>{email}</AccountHeading>
        {allowance && (
          <p className="shrink-0 text-muted-foreground text-ui tabular-nums">
            {allowance.exhausted
              ? 'Included usage spent'
              : `${formatMicroUsd(allowance.remainingMicroUsd)} included left`}
          </p>
        )}
      </div>
      {reason && (
        <p role="alert" className="text-destructive text-ui">
          {reason}
        </p>
      )}
      {allowance?.exhausted && (
        <p className="text-muted-foreground text-ui">
          Add your own Anthropic API key below to keep going. {BRAND.name} uses it automatically once the
          included usage runs out.
        </p>
      )}
      <div className="flex gap-2">
        <BusyButton
          variant="outline"
          size="sm"
          onClick={() => refresh.mutate()}
          busy={refresh.isPending}
          busyLabel="Checking…"
        >
          Check usage
        </BusyButton>
        <BusyButton
          variant="ghost"
          size="sm"
          className="text-muted-foreground"
          onClick={() => signOut.mutate()}
          busy={signOut.isPending}
          busyLabel="Signing out…"
        >
          Sign out
        </BusyButton>
      </div>
    </div>
  )
}
