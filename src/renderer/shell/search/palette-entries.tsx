/*
 * Turns what is typed, the known commands and the tasks found into the groups of the search
 * palette. Each of the three exported components builds plain entries, with a label, an icon and
 * an action, and hands them to one shared group that draws them. Choosing an entry first tells the
 * dialog through `onChosen` and then runs the action. No ranking happens here: tasks keep the
 * order in which they were found.
 */
import { type LucideIcon, MessageSquare, Plus } from 'lucide-react'
import { useDeferredValue } from 'react'
import { useNavigate } from 'react-router'
import type { TaskSearchHit } from '../../../shared/tasks/tasks.ts'
import { STARTERS } from '../../foundation/copy/index.ts'
import { withoutMarkdown } from '../../foundation/format/index.ts'
import { CommandGroup, CommandItem, CommandShortcut } from '../../foundation/kit/popups/command.tsx'
import { taskPath } from '../routing/navigation.ts'
import { usePaletteCommands } from './use-palette-commands.ts'

interface Entry {
  /** Tells entries apart, whose labels may be the same. Without it the label does. */
  id?: string
  label: string
  icon: LucideIcon
  detail?: string
  keys?: string
  run: () => void
}

interface EntriesProps {
  typed: string
  onChosen: () => void
}

/** One character says too little to start a task with, or to rule a command out. */
const saysEnough = (typed: string) => typed.length > 1

export function StartEntries({ typed, onChosen }: EntriesProps) {
  const navigate = useNavigate()
  // Makes a handler and does not navigate yet. The prompt travels in the state of the navigation,
  // not in the address.
  const start = (prompt: string) => () => navigate('/', { state: { prompt } })
  if (saysEnough(typed)) {
    // The fixed id keeps this the same item while its label changes with every key.
    const entry = { id: 'start', label: `Start a task: ${typed}`, icon: Plus, keys: '⏎', run: start(typed) }
    return <EntryGroup heading="Start" entries={[entry]} onChosen={onChosen} />
  }
  // With nothing or a single character typed, the ready-made starters stand here instead. They
  // have no id, so their labels must differ.
  const entries = STARTERS.map(({ label, icon, prompt }) => ({ label, icon, run: start(prompt) }))
  return <EntryGroup heading="Start something" entries={entries} onChosen={onChosen} />
}

export function CommandEntries({ typed, onChosen }: EntriesProps) {
  // Every label includes the empty string, so short text lets all commands through. "DARK" becomes
  // "dark" and leaves only "Theme: Dark".
  const wanted = saysEnough(typed) ? typed.toLowerCase() : ''
  const entries = usePaletteCommands().filter(({ label }) => label.toLowerCase().includes(wanted))
  return <EntryGroup heading="Commands" entries={entries} onChosen={onChosen} />
}

export function TaskEntries({
  hits,
  ...group
}: {
  heading: string
  hits: TaskSearchHit[]
  onChosen: () => void
}) {
  const navigate = useNavigate()
  // The palette opens without them, a frame sooner: at first they lie below the fold.
  const entries = useDeferredValue(hits, []).map(({ conversationId, title, snippet }) => ({
    id: conversationId,
    label: title,
    icon: MessageSquare,
    detail: withoutMarkdown(snippet),
    run: () => navigate(taskPath(conversationId)),
  }))
  return <EntryGroup entries={entries} {...group} />
}

/**
 * Draws nothing for an empty list, so that no heading stands alone. An entry without an id goes by
 * its label, both as React's key and as the value the palette highlights by.
 */
function EntryGroup({
  heading,
  entries,
  onChosen,
}: {
  heading: string
  entries: Entry[]
  onChosen: () => void
}) {
  if (entries.length === 0) return null
  return (
    <CommandGroup heading={heading} value={heading} className="not-first:pt-1.5">
      {entries.map(({ label, id = label, icon: Icon, detail, keys, run }) => (
        <CommandItem
          key={id}
          value={id}
          className="items-start"
          onSelect={() => {
            // Some actions, such as a change of theme, do not navigate, so the palette cannot
            // count on a navigation to close it.
            onChosen()
            run()
          }}
        >
          <Icon className="mt-0.5" />
          <div className="min-w-0 flex-1">
            <p dir="auto" className="truncate text-left">
              {label}
            </p>
            {detail && <p className="wrap-anywhere line-clamp-2 text-muted-foreground text-xs">{detail}</p>}
          </div>
          {keys && <CommandShortcut className="leading-5">{keys}</CommandShortcut>}
        </CommandItem>
      ))}
    </CommandGroup>
  )
}
