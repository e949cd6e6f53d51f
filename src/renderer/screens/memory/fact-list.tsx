/*
 * Shows the remembered facts, or the matches of a search, each with its origin and a button to
 * forget it. Everything comes from the `Memories` object that the section passes in. An undefined
 * list means still loading and an empty one means nothing to show, and the two are told apart
 * before any row is rendered.
 */
import { Brain, SearchX } from 'lucide-react'
import { BRAND } from '../../../shared/brand.ts'
import type { MemoryProvenance } from '../../../shared/tasks/tasks.ts'
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'
import { EmptyPane } from '../../foundation/kit/feedback/empty-pane.tsx'
import { useIncrementalList } from '../../foundation/kit/sections/use-incremental-list.ts'
import type { Memories } from './use-memories.ts'

/**
 * The `Record` type demands a label for each provenance, so a new one does not compile without it.
 */
const PROVENANCE_LABEL: Record<MemoryProvenance, string> = {
  user_statement: 'You said',
  agent_inference: 'Inferred',
  external: 'From a source',
}

const NO_MATCHES = { icon: SearchX, title: 'No matching memories', detail: 'Try a different search.' }
const NO_FACTS = {
  icon: Brain,
  title: 'No memories yet',
  detail: `Add a fact above, or ask ${BRAND.name} to remember something in any task.`,
}

export function FactList({
  memories: { shown: facts, searching, readError, forget },
}: {
  memories: Memories
}) {
  const { shown, moreRef } = useIncrementalList(facts ?? [])
  // With nothing to list, the section's banner explains the failure alone. Without this line
  // "Loading memories…" would stay beside it. Facts from an earlier read remain listed.
  if (readError && !facts?.length) return null
  if (!facts)
    return <p className="grid h-40 place-items-center text-muted-foreground text-ui">Loading memories…</p>
  // An empty list has two meanings: no match for the search, or nothing remembered yet.
  if (facts.length === 0) return <EmptyPane {...(searching ? NO_MATCHES : NO_FACTS)} />

  // The path identifies a fact, both as the key and for forgetting it. All rows share one `forget`
  // mutation, so while one fact is being removed each button is busy.
  return (
    <ul className="divide-y">
      {shown.map(fact => (
        <li
          key={fact.path}
          ref={fact === shown.at(-1) ? moreRef : undefined}
          className="flex items-center gap-6 py-3"
        >
          <div className="min-w-0 flex-1">
            <p title={fact.summary} className="wrap-anywhere line-clamp-3 select-text">
              {fact.summary}
            </p>
            <p className="mt-1 text-muted-foreground text-xs">
              {PROVENANCE_LABEL[fact.provenance]} ·{' '}
              {fact.autoInjected ? 'Used in new tasks' : 'Not used automatically'}
            </p>
          </div>
          <BusyButton
            variant="ghost"
            size="sm"
            className="-mr-2.5 text-muted-foreground"
            busy={forget.isPending}
            onClick={() => forget.mutate(fact.path)}
          >
            Forget
          </BusyButton>
        </li>
      ))}
    </ul>
  )
}
