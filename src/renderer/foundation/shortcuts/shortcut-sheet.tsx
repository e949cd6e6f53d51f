/*
 * Lists the documented shortcuts in a sheet that the caller opens and closes. The rows come from
 * the static list and not from the live bindings, so binding a chord does not make it appear here.
 * Each row pairs a description from the text table with the key caps for this machine: "cmd+k"
 * shows ⌘ and K on a Mac, Ctrl and K elsewhere.
 */
import { COPY } from '../copy/index.ts'
import { KbdGroup } from '../kit/feedback/kbd.tsx'
import { Sheet, SheetContent, SheetDescription, SheetHeader, SheetTitle } from '../kit/popups/sheet.tsx'
import { formatChord } from './chord.ts'
import { ALL_SHORTCUTS } from './documented-shortcuts.ts'

export function ShortcutSheet(props: { open: boolean; onOpenChange: (open: boolean) => void }) {
  return (
    <Sheet {...props}>
      <SheetContent>
        <SheetHeader>
          <SheetTitle>{COPY.shortcuts.showShortcuts}</SheetTitle>
          <SheetDescription>Everything the keyboard can reach in this build.</SheetDescription>
        </SheetHeader>
        <dl className="divide-y overflow-y-auto px-4 pb-4">
          {ALL_SHORTCUTS.map(({ id, keys, altKeys }) => (
            <div key={id} className="flex h-10 items-center justify-between gap-4">
              <dt>{COPY.shortcuts[id]}</dt>
              <dd className="flex items-center gap-2 text-muted-foreground text-xs">
                <KbdGroup keys={formatChord(keys)} />
                {altKeys && (
                  <>
                    or <KbdGroup keys={formatChord(altKeys)} />
                  </>
                )}
              </dd>
            </div>
          ))}
        </dl>
      </SheetContent>
    </Sheet>
  )
}
