/*
 * Offers GitHub through the account service, through a pasted token, or both. One `useCredential`
 * serves the token in either layout, and one `form` object carries the props that the two layouts
 * share. Saving or removing a token calls the cloud hook's `refresh`, so the summary and the
 * connector status are both read again before the row settles.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { CONNECTION_STATUS } from '../../../foundation/copy/index.ts'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { mutatePath, procedureQuery } from '../../../foundation/link/index.ts'
import { ConnectionRow } from '../connection-row.tsx'
import { CredentialForm } from '../credential-form.tsx'
import { connectedLabel, credentialErrorText } from '../status-words.ts'
import { useCredential } from '../use-credential.ts'
import { CloudConnectorPanel } from './cloud-connector-panel.tsx'
import { CLOUD_PROVIDERS } from './cloud-providers.ts'
import { useCloudConnection } from './use-cloud-connection.ts'

const { connectError } = CLOUD_PROVIDERS.github

/** GitHub also works with a token that the person pastes. Without the account service that is the only way. */
export function GitHubRow() {
  const [showsForm, setShowsForm] = useState(false)
  const cloud = useCloudConnection('github')
  // The hook asks this too but does not hand on its error, which is all that is used here.
  const statuses = useQuery(procedureQuery('connectors.statuses'))
  const { field, save, remove } = useCredential({
    save: token => mutatePath('connectors.setGitHubToken', { token }),
    remove: () => mutatePath('connectors.clearGitHub'),
    refresh: cloud.refresh,
  })
  const { status } = cloud
  const connected = status?.state === 'connected'
  // The connector status counts either way in, so "connected" without a cloud connection means
  // that a token is in use.
  const usesToken = connected && !cloud.connection
  const tokenError = statuses.error ?? save.error ?? remove.error
  // `remove` is false unless a token is what connects, and the form then draws no such button.
  // While a cloud connection exists, disconnecting is left to the panel's button.
  const form = {
    ...field,
    label: 'GitHub token',
    placeholder: connected ? 'Replace stored token' : 'github_pat_…',
    remove: usesToken && { call: remove, label: 'Remove', pendingLabel: 'Removing…' },
  }

  // An unknown summary counts as unavailable here, unlike in `CloudProviderRow`: the token form
  // works without the account service, so it is shown while the summary loads or if it fails.
  if (!cloud.summary?.available) {
    return (
      <ConnectionRow
        title="GitHub connector"
        description="Add a fine-grained token to read repositories and issues. Creating an issue or draft pull request always uses an exact action approval."
        status={connected ? connectedLabel(status.accountLabel) : CONNECTION_STATUS.notConnected}
        good={connected}
        error={credentialErrorText(tokenError, status?.reason ?? connectError)}
      >
        <CredentialForm {...form} save={{ call: save, label: 'Connect', pendingLabel: 'Connecting…' }} />
      </ConnectionRow>
    )
  }

  // With the account service at hand the token form is folded away. A token in use reads like
  // "Connected · local token · name", and a cloud error is shown ahead of a token error.
  return (
    <CloudConnectorPanel
      provider="github"
      cloud={cloud}
      otherwiseConnected={usesToken ? connectedLabel('local token', status.accountLabel) : undefined}
      error={credentialErrorText(cloud.error ?? tokenError, connectError)}
    >
      <Button
        variant="link"
        className="h-4.5 self-start rounded-xs px-0 text-ui"
        aria-expanded={showsForm}
        onClick={() => setShowsForm(!showsForm)}
      >
        {showsForm ? 'Hide local token setup' : 'Use a local token instead'}
      </Button>
      {showsForm && (
        <CredentialForm
          {...form}
          save={{ call: save, label: 'Save token', pendingLabel: 'Saving…' }}
          explainsLength={false}
        />
      )}
    </CloudConnectorPanel>
  )
}
