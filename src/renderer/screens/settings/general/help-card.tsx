/*
 * Offers two ways to get help: a support page in the browser, and a diagnostics report on the
 * clipboard. The report is fetched when its button is pressed and handed straight to the copy
 * function, whose copied flag then changes the label of the button.
 */
import { useMutation } from '@tanstack/react-query'
import { BRAND } from '../../../../shared/brand.ts'
import { useCopy } from '../../../foundation/clipboard.ts'
import { COPY } from '../../../foundation/copy/index.ts'
import { BusyButton } from '../../../foundation/kit/buttons/busy-button.tsx'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { Card } from '../../../foundation/kit/sections/card.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'
import { queryPath } from '../../../foundation/link/index.ts'

const TEXT = COPY.customize.sections.settings
/**
 * With as const the values keep their literal types, so that spreading them fits props that accept
 * only certain words.
 */
const BUTTON = { variant: 'outline', size: 'sm', className: 'min-w-30' } as const

// No window opens: the main process hands the address to the person's browser.
const openSupportPage = () => window.open(BRAND.supportUrl, '_blank', 'noopener,noreferrer')

export function HelpCard() {
  const [copied, copy] = useCopy()
  // This reads, but as a mutation: it runs on a press and not on render, and each press fetches a
  // new report instead of using a cached one.
  const report = useMutation({ mutationFn: () => queryPath('settings.diagnostics'), onSuccess: copy })
  return (
    <Card>
      <SettingsRow
        {...TEXT.rows.help}
        control={
          <Button {...BUTTON} onClick={openSupportPage}>
            {TEXT.helpAction}
          </Button>
        }
      />
      <SettingsRow
        {...TEXT.rows.diagnostics}
        control={
          <BusyButton {...BUTTON} busy={report.isPending} onClick={() => report.mutate()}>
            {copied ? TEXT.diagnosticsCopied : TEXT.diagnosticsAction}
          </BusyButton>
        }
      />
    </Card>
  )
}
