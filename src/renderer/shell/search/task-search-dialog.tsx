/*
 * The search palette: a text field, a choice between current and archived tasks, and a list of
 * things to start, commands and tasks found. The typed text goes two ways: trimmed and at once to
 * the start and command entries, deferred to the query that looks for tasks. The query runs only
 * while the dialog is open and there is a bridge. Starting a task and running commands do not
 * depend on it, so they stay usable while a search loads or has failed. Every chosen entry closes
 * the dialog through the owner's `onOpenChange`.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { type KeyboardEvent, useDeferredValue, useState } from 'react'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { Kbd } from '../../foundation/kit/feedback/kbd.tsx'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import { CommandDialog, CommandInput, CommandList } from '../../foundation/kit/popups/command.tsx'
import { hasBridge, procedureQuery } from '../../foundation/link/index.ts'
import { CommandEntries, StartEntries, TaskEntries } from './palette-entries.tsx'

/**
 * The keys are sent to the search as the task state. A heading from here shows only while nothing
 * is typed; after that the group is called "Results".
 */
const FILTERS = {
  active: { label: 'Current', heading: 'Recent', empty: 'No tasks found.' },
  archived: { label: 'Archived', heading: 'Archived', empty: 'No archived tasks found.' },
}
type Filter = keyof typeof FILTERS

const HINTS = { Open: ['↵'], Move: ['↑', '↓'], Close: ['Esc'] }

interface TaskSearchDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** Finds tasks by title and message, starts a new one, and runs commands. It reopens as it was left. */
export function TaskSearchDialog({ open, onOpenChange }: TaskSearchDialogProps) {
  // Text and filter live here and not in the dialog's content, so they survive closing. On focus
  // the field selects the old text, and the next key replaces it.
  const [text, setText] = useState('')
  const [filter, setFilter] = useState<Filter>('active')
  const typed = text.trim()
  // Deferred and with the last results kept, the list tightens while the person types and never holds a key up.
  const query = useDeferredValue(text)
  // Text, filter and limit are the input of the search, so a change of text or filter asks again,
  // for at most 20 tasks. When `typed` is empty, the last spread adds nothing and the usual stale
  // time holds.
  const {
    data: hits,
    isFetching,
    isError,
    refetch,
  } = useQuery({
    ...procedureQuery('conversations.search', { query, state: filter, limit: 20 }),
    enabled: open && hasBridge(),
    placeholderData: keepPreviousData,
    // A task may have said it since it was last looked for.
    ...(typed && { staleTime: 0 }),
  })
  // True only while there are no results at all to show. Once some are kept from an earlier
  // search, a new one shows the small spinner in the field and leaves the list standing.
  const firstLoad = isFetching && !hits
  const close = () => onOpenChange(false)

  // The dialog's own filter is off because the entries carry ids as values: matching the typed
  // text against a conversation id would hide tasks that the search has found.
  return (
    <CommandDialog
      title="Search tasks"
      open={open}
      onOpenChange={onOpenChange}
      shouldFilter={false}
      className="sm:max-w-xl"
    >
      <div className="relative">
        <CommandInput
          placeholder="Search titles and messages…"
          className="pr-6"
          value={text}
          onValueChange={setText}
          onFocus={event => event.target.select()}
        />
        {isFetching && !firstLoad && (
          <Spinner
            aria-label="Searching"
            className="absolute top-3.5 right-3.5 size-3.5 text-muted-foreground"
          />
        )}
      </div>
      <StateFilter chosen={filter} onChoose={setFilter} />
      {firstLoad && (
        <p role="status" className="flex items-center gap-2 px-3.5 pt-2 text-muted-foreground text-ui">
          <Spinner className="size-3.5" /> Searching local history…
        </p>
      )}
      {isError && <SearchFailure onRetry={refetch} />}
      <CommandList>
        <StartEntries typed={typed} onChosen={close} />
        <CommandEntries typed={typed} onChosen={close} />
        {!firstLoad && !isError && (
          <>
            <TaskEntries
              heading={typed ? 'Results' : FILTERS[filter].heading}
              hits={hits ?? []}
              onChosen={close}
            />
            {hits?.length === 0 && (
              <p role="status" className="px-2 py-4 text-center text-muted-foreground text-ui">
                {FILTERS[filter].empty}
              </p>
            )}
          </>
        )}
      </CommandList>
      <KeyHints />
    </CommandDialog>
  )
}

/** The palette takes every Enter for its highlighted entry, also one that was meant for a button. */
function keepEnter(event: KeyboardEvent): void {
  // Only the way up to the palette is cut off. The browser still turns Enter on a focused button
  // into a click.
  if (event.key === 'Enter') event.stopPropagation()
}

/**
 * The names are written out as constants, so that each has the type `Filter`; `Object.keys` would
 * give plain strings. The pressed state tells screen readers which one is chosen, and the styling
 * hangs on it too.
 */
function StateFilter({ chosen, onChoose }: { chosen: Filter; onChoose: (filter: Filter) => void }) {
  return (
    <fieldset aria-label="Task state" className="flex gap-1 px-2.5 pt-2">
      {(['active', 'archived'] as const).map(filter => (
        <Button
          key={filter}
          variant="ghost"
          size="xs"
          shape="pill"
          aria-pressed={filter === chosen}
          className="px-2.5 text-muted-foreground aria-pressed:bg-accent aria-pressed:text-foreground"
          onClick={() => onChoose(filter)}
          onKeyDown={keepEnter}
        >
          {FILTERS[filter].label}
        </Button>
      ))}
    </fieldset>
  )
}

/**
 * Stands above the list and takes the place of the task results only. The retry is called without
 * arguments, as `refetch` would otherwise receive the click event as its options.
 */
function SearchFailure({ onRetry }: { onRetry: () => void }) {
  return (
    <div
      role="alert"
      className="flex items-center justify-between gap-3 px-3.5 pt-2 text-destructive text-ui"
    >
      Search could not read the local index.
      <Button
        variant="outline"
        size="sm"
        shape="pill"
        className="text-xs"
        onClick={() => onRetry()}
        onKeyDown={keepEnter}
      >
        Try again
      </Button>
    </div>
  )
}

/**
 * Only shows the keys and handles none of them. An action may have several caps: "Move" gets both
 * arrows.
 */
function KeyHints() {
  return (
    <div className="flex shrink-0 gap-4 border-t px-3.5 py-2 text-muted-foreground text-xs">
      {Object.entries(HINTS).map(([action, caps]) => (
        <span key={action} className="flex items-center gap-1">
          {caps.map(cap => (
            <Kbd key={cap}>{cap}</Kbd>
          ))}
          <span className="ml-0.5">{action}</span>
        </span>
      ))}
    </div>
  )
}
