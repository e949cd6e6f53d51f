/*
 * Shows the two stored keys, one for the model provider and one for voice, through a shared
 * `KeyPanel`. Each wrapper supplies its texts, its status query and its calls to the main process.
 * The panel changes the key through those calls and then reads the status again, so label and
 * buttons follow what the main process reports rather than the outcome of a call.
 */
import { type UseQueryResult, useMutation, useQuery } from '@tanstack/react-query'
import type { SecretStatus } from '../../../shared/accounts.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { mutatePath, procedureQuery } from '../../foundation/link/index.ts'
import { ConnectionRow } from './connection-row.tsx'
import { CredentialForm } from './credential-form.tsx'
import { credentialErrorText, keyStatusLabel } from './status-words.ts'
import { useCredential } from './use-credential.ts'

const { provider, voice } = COPY.customize.sections.settings

/** A task or a dictation may have found out meanwhile that the key no longer works. */
const ASKED_ON_EVERY_VISIT = { staleTime: 0 }

/**
 * The query is a hook called inside the props, so it must stay unconditional here.
 */
export function ProviderKeyPanel() {
  return (
    <KeyPanel
      text={provider}
      status={useQuery({ ...procedureQuery('auth.byoKey.status'), ...ASKED_ON_EVERY_VISIT })}
      onSave={apiKey => mutatePath('auth.byoKey.set', { apiKey })}
      onTest={() => mutatePath('auth.byoKey.testConnection')}
      onRemove={() => mutatePath('auth.byoKey.clear')}
    />
  )
}

export function VoiceKeyPanel() {
  return (
    <KeyPanel
      text={voice}
      status={useQuery({ ...procedureQuery('audio.status'), ...ASKED_ON_EVERY_VISIT })}
      onSave={apiKey => mutatePath('audio.setApiKey', { apiKey })}
      onTest={() => mutatePath('audio.testConnection')}
      onRemove={() => mutatePath('audio.clearApiKey')}
    />
  )
}

interface KeyPanelProps {
  text: typeof provider | typeof voice
  status: UseQueryResult<SecretStatus>
  onSave: (apiKey: string) => Promise<unknown>
  onTest: () => Promise<unknown>
  onRemove: () => Promise<unknown>
}

function KeyPanel({ text, status, onSave, onTest, onRemove }: KeyPanelProps) {
  // A test that fails also reads the status again. Because the refetch is returned, the test stays
  // pending until the new status is in, and the buttons stay disabled that long.
  const test = useMutation({ mutationFn: onTest, onSettled: () => status.refetch() })
  const { field, save, remove } = useCredential({
    save: onSave,
    remove: onRemove,
    refresh() {
      // A failed test spoke of the key that was stored before.
      test.reset()
      // Returned so that the save or removal waits for it too.
      return status.refetch()
    },
  })
  // A status that is loading or could not be read counts as `absent`, which leaves only the save
  // button. An `unavailable` key can be replaced or removed but not tested.
  const state = status.data?.state ?? 'absent'
  const stored = state !== 'absent'

  // One error at a time, with a failed status read ahead of the rest.
  return (
    <ConnectionRow
      title={text.title}
      description={text.description}
      status={keyStatusLabel(state)}
      good={state === 'validated'}
      error={credentialErrorText(status.error ?? save.error ?? remove.error ?? test.error, text.error)}
    >
      <CredentialForm
        {...field}
        label={text.label}
        placeholder={stored ? text.replacePlaceholder : text.placeholder}
        save={{ call: save, label: text.save, pendingLabel: text.saving }}
        test={
          stored && state !== 'unavailable' && { call: test, label: text.test, pendingLabel: text.testing }
        }
        remove={stored && { call: remove, label: text.remove, pendingLabel: text.removing }}
      />
    </ConnectionRow>
  )
}
