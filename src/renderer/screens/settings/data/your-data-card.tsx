/*
 * Gathers the export row and the row that leads to deleting everything. The delete button only
 * opens PurgeDialog, which asks for confirmation and does the work. Two queries fill in the rest:
 * a note about a pending remote deletion, and whether there is an account to mention.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { COPY } from '../../../foundation/copy/index.ts'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { Card, CardHeader } from '../../../foundation/kit/sections/card.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'
import { procedureQuery } from '../../../foundation/link/index.ts'
import { ExportRow } from './export-row.tsx'
import { PurgeDialog } from './purge-dialog.tsx'

const TEXT = COPY.customize.sections.settings.data

export function YourDataCard() {
  // The dialog is controlled by this flag and sets it back to false through onOpenChange.
  const [isAsking, setIsAsking] = useState(false)
  const { data: pendingDeletion } = useQuery(procedureQuery('data.pendingRemoteDeletion'))
  const { data: account } = useQuery(procedureQuery('account.status'))
  // This is false while the status loads and when it has no email, so until then the texts speak
  // as if there were no account.
  const hasAccount = Boolean(account?.email)
  return (
    <Card>
      <CardHeader title={TEXT.title} description={TEXT.description} />
      <ExportRow />
      <SettingsRow
        title={TEXT.purge.title}
        description={TEXT.purge.description(hasAccount)}
        control={
          <Button variant="destructive" size="sm" className="min-w-30" onClick={() => setIsAsking(true)}>
            {TEXT.purge.action}
          </Button>
        }
        note={pendingDeletion && <p>{TEXT.pendingRemote}</p>}
      />
      <PurgeDialog open={isAsking} hasAccount={hasAccount} onOpenChange={setIsAsking} />
    </Card>
  )
}
