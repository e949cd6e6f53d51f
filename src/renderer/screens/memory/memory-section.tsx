/*
 * Puts together the memory screen: an explanation, a form to add a fact, and a searchable list.
 * `useMemories` is called once here and its result is shared, so the form, the list, the count and
 * the error banner all see the same queries and mutations. A fact added in the form reaches the
 * list because the mutation refreshes both queries.
 */
import { Search } from 'lucide-react'
import { useState } from 'react'
import { BRAND } from '../../../shared/brand.ts'
import { formatCount } from '../../foundation/format/index.ts'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { StatusText } from '../../foundation/kit/feedback/status-text.tsx'
import { Input } from '../../foundation/kit/fields/input.tsx'
import { Card, CardHeader } from '../../foundation/kit/sections/card.tsx'
import { SectionScaffold } from '../../foundation/kit/sections/section-scaffold.tsx'
import { SettingsRow } from '../../foundation/kit/sections/settings-row.tsx'
import { StickyError } from '../../foundation/kit/sections/sticky-error.tsx'
import { FactList } from './fact-list.tsx'
import { TeachCard } from './teach-card.tsx'
import { useMemories } from './use-memories.ts'

const MAX_SEARCH_LENGTH = 200

/** What the agent remembers across tasks: to read, search, add to and forget. */
export function MemorySection() {
  // The input shows this text at once. `useMemories` defers it before searching, so typing does
  // not wait for the results to render.
  const [searchText, setSearchText] = useState('')
  const memories = useMemories(searchText)
  // `count` is the size of the whole list and not of the matches: with 12 facts and 3 matches it
  // stays 12.
  const { count, readError, refresh, remember, forget } = memories
  // One banner serves three sources, and a read error comes first. A mutation's error stays until
  // that same mutation is started again, so a failed "Forget" is still shown while the person
  // searches.
  const error = readError ?? forget.error ?? remember.error
  // A failed change must show where the person is. A list that is missing is explained in its place.
  const Banner = forget.error || remember.error || memories.shown ? StickyError : ErrorBanner

  // The count is tested against undefined, so that zero facts still give a text and only an
  // unknown number leaves the place blank. The banner offers a retry for a failed read only, since
  // `refresh` reads the lists again and would not repeat a failed change.
  return (
    <SectionScaffold subtitle={`Teach ${BRAND.name} what matters, then review or forget it at any time.`}>
      <HowMemoryWorks />
      <TeachCard remember={remember} />
      <Card>
        <CardHeader
          title="Remembered facts"
          description={`Search what ${BRAND.name} has saved for future work.`}
          action={
            <StatusText aria-live="polite">{count !== undefined && formatCount(count, 'fact')}</StatusText>
          }
        >
          <div className="relative">
            <Search className="pointer-events-none absolute top-2.5 left-3 size-4 text-muted-foreground" />
            <Input
              aria-label="Search remembered facts"
              placeholder="Search remembered facts…"
              maxLength={MAX_SEARCH_LENGTH}
              className="pl-9"
              value={searchText}
              onChange={event => setSearchText(event.target.value)}
            />
          </div>
        </CardHeader>
        <FactList memories={memories} />
      </Card>
      {error && (
        <Banner
          title="Memory could not be read."
          detail={error.message}
          onRetry={readError ? refresh : undefined}
        />
      )}
    </SectionScaffold>
  )
}

/**
 * The text is fixed. It states the limit of 40 facts in plain words, and nothing in this component
 * reads or enforces that number.
 */
function HowMemoryWorks() {
  return (
    <Card>
      <CardHeader
        title="How memory works"
        description="Only facts you state yourself are carried into new tasks, the 40 newest of them. Inferred or sourced facts stay visible here without steering future work."
      />
      <SettingsRow
        title="Across your tasks"
        description={`Facts you ask ${BRAND.name} to remember are available in new tasks automatically.`}
        control={<StatusText>Automatic</StatusText>}
      />
      <SettingsRow
        title="On this computer"
        description="Memories are stored only on this Mac."
        control={<StatusText>Local</StatusText>}
      />
    </Card>
  )
}
