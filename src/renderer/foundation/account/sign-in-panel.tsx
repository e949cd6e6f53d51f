import { useQuery } from '@tanstack/react-query'
import { procedureQuery } from '../link/index.ts'
import { SignInForm } from './sign-in-form.tsx'
import { SignedIn } from './signed-in.tsx'

const FRAMES = { card: 'rounded-lg bg-card p-4 shadow-sm', row: 'py-4', bare: undefined }

interface SignInPanelProps {
  /** "row" suits a card of settings rows, which brings the padding at the sides. */
  variant?: keyof typeof FRAMES
  onSignedIn?: (email: string) => void
}

/** The whole of signing in, and the account once that is done. A build without an account service shows nothing. */
export function SignInPanel({ variant = 'card', onSignedIn }: SignInPanelProps) {
  const { data: status, refetch } = useQuery(procedureQuery('account.status'))
  if (status?.state === 'not-configured') return null
  return (
    <div className={FRAMES[variant]}>
      {status && status.state !== 'signed-out' ? (
        <SignedIn status={status} onChanged={refetch} />
      ) : (
        <SignInForm
          onSignedIn={email => {
            void refetch()
            onSignedIn?.(email)
          }}
        />
      )}
    </div>
  )
}
