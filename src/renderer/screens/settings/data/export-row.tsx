/*
 * Runs the data export from a settings row and reports how it went. A finished export leaves a
 * summary under the row and raises a toast, a cancelled one changes neither, and a failed one puts
 * an error banner in the summary's place.
 */
import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { COPY } from '../../../foundation/copy/index.ts'
import { formatBytes } from '../../../foundation/format/index.ts'
import { BusyButton } from '../../../foundation/kit/buttons/busy-button.tsx'
import { ErrorBanner } from '../../../foundation/kit/feedback/error-banner.tsx'
import { Spinner } from '../../../foundation/kit/feedback/spinner.tsx'
import { toast } from '../../../foundation/kit/feedback/toaster.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'
import { mutatePath } from '../../../foundation/link/index.ts'

const TEXT = COPY.customize.sections.settings.data.export

export function ExportRow() {
  // State and not the mutation's data, so that a cancelled dialog keeps the summary of the export before it.
  const [summary, setSummary] = useState<string>()
  const { mutate, isPending, error } = useMutation({
    mutationFn: () => mutatePath('data.exportAll'),
    onSuccess({ exported, path, files, bytes, skipped }) {
      // A cancelled export also resolves, so it arrives here and not in onError.
      if (!exported) return
      // This is false when nothing was skipped. The filter below then drops it from the summary,
      // and the toast shows the path instead.
      const leftOut = skipped > 0 && TEXT.skipped(skipped)
      setSummary([TEXT.done(files, formatBytes(bytes)), leftOut].filter(Boolean).join(' '))
      toast.success(TEXT.toast, { description: leftOut || path })
    },
    // A new attempt clears the error. Without this, the summary of an older export would come back
    // while that attempt runs.
    onError: () => setSummary(undefined),
  })

  const working = (
    <>
      <Spinner className="size-3.5" />
      {TEXT.working}
    </>
  )

  // The error goes before the summary, and a message of nothing but spaces gives way to the
  // general text.
  return (
    <SettingsRow
      title={TEXT.title}
      description={TEXT.description}
      control={
        <BusyButton
          variant="outline"
          size="sm"
          className="min-w-30"
          busy={isPending}
          busyLabel={working}
          onClick={() => mutate()}
        >
          {TEXT.action}
        </BusyButton>
      }
      note={error ? <ErrorBanner title={error.message.trim() || TEXT.failed} /> : summary && <p>{summary}</p>}
    />
  )
}
