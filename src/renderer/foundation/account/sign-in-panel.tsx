import { useQuery, useQueryClient } from '@tanstack/react-query'
import { procedureQuery } from '../link/index.ts'
import { SignInForm } from './sign-in-form.tsx'
import { SignedIn } from './signed-in.tsx'

const FRAMES = { card: 'rounded-lg bg-card p-4 shadow-sm', row: 'py-4', bare: undefined }

/** Whether a task can run, and which services are connected, depend on who is signed in. */
const FOLLOW_THE_ACCOUNT = ['auth.byoKey.status', 'connectors.cloud', 'connectors.statuses']

interface SignInPanelProps {
  /** "row" suits a card of settings rows, which brings the padding at the sides. */
  variant?: keyof typeof FRAMES
  onSignedIn?: (email: string) => void
}

/** The whole of signing in, and the account once that is done. A build without an account service shows nothing. */
export function SignInPanel({ variant = 'card', onSignedIn }: SignInPanelProps) {
  const cache = useQueryClient()
  const { data: status, refetch } = useQuery(procedureQuery('account.status'))

  function onChanged() {
    for (const path of FOLLOW_THE_ACCOUNT) void cache.invalidateQueries({ queryKey: [path] })
    return refetch()
  }

  if (status?.state === 'not-configured') return null
  return (
    <div className={FRAMES[variant]}>
      {status && status.state !== 'signed-out' ? (
        <SignedIn status={status} onChanged={onChanged} />
      ) : (
        <SignInForm
          onSignedIn={email => {
            void onChanged()
            onSignedIn?.(email)
          }}
        />
      )}
    </div>
  )
}
