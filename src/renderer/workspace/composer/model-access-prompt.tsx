import { useNavigate } from 'react-router'
import { SignInPanel, useProviderKeyStatus } from '../../foundation/account/index.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'

/** Stands above a composer for as long as nothing can pay for a turn. `refused`: the person has tried to send. */
export function ModelAccessPrompt({ refused }: { refused: boolean }) {
  const navigate = useNavigate()
  const { providerReady, refetch } = useProviderKeyStatus()
  if (providerReady) return null
  return (
    <>
      <SignInPanel variant="card" onSignedIn={() => refetch()} />
      {refused && (
        <div
          role="alert"
          className="flex items-center justify-between gap-3 rounded-lg bg-muted py-2 pr-2 pl-4 text-ui"
        >
          {COPY.home.needsKey}
          <Button variant="outline" size="sm" shape="pill" onClick={() => navigate('/customize/connections')}>
            {COPY.home.needsKeyAction}
          </Button>
        </div>
      )}
    </>
  )
}
