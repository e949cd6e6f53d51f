import { useMutation } from '@tanstack/react-query'
import type { AccountStatus } from '../../../shared/accounts.ts'
import { BRAND } from '../../../shared/brand.ts'
import { formatMicroUsd } from '../format/index.ts'
import { Button } from '../kit/buttons/button.tsx'
import { mutatePath } from '../link/index.ts'
import { AccountHeading } from './account-heading.tsx'

export function SignedIn({ status, onChanged }: { status: AccountStatus; onChanged: () => unknown }) {
  const { email, allowance, reason } = status
  const refresh = useMutation({
    mutationFn: () => mutatePath('account.refresh'),
    onSuccess: () => onChanged(),
  })
  const signOut = useMutation({
    mutationFn: () => mutatePath('account.signOut'),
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
        <Button
          variant="outline"
          size="sm"
          className="min-w-28"
          disabled={refresh.isPending}
          onClick={() => refresh.mutate()}
        >
          {refresh.isPending ? 'Checking…' : 'Check usage'}
        </Button>
        <Button
          variant="ghost"
          size="sm"
          className="text-muted-foreground"
          disabled={signOut.isPending}
          onClick={() => signOut.mutate()}
        >
          {signOut.isPending ? 'Signing out…' : 'Sign out'}
        </Button>
      </div>
    </div>
  )
}
