/*
 * Shows one section of the customize page, chosen by the sectionId in the address. A single table
 * feeds the lookup, the links in the heading and the body below them, so adding an entry there
 * adds both the link and its page. An address that matches no entry is redirected before anything
 * is drawn.
 */
import { Brain, Gauge, Plug, Settings } from 'lucide-react'
import { Navigate, useParams } from 'react-router'
import { COPY } from '../../foundation/copy/index.ts'
import { SegmentedLinks } from '../../foundation/kit/choices/segmented-links.tsx'
import { COLUMN, SCROLL_GUTTERS } from '../../foundation/kit/sections/section-scaffold.tsx'
import { AppHeader } from '../../shell/index.ts'
import { ConnectionsSection } from '../connections/connections-section.tsx'
import { MemorySection } from '../memory/memory-section.tsx'
import { UsageSection } from '../usage/usage-section.tsx'
import { SettingsSection } from './general/settings-section.tsx'

const { title, navLabel, sections } = COPY.customize

/**
 * The route is built from the id that the lookup compares, so the two cannot drift apart: 'memory'
 * gives /customize/memory.
 */
const CUSTOMIZE_SECTIONS = [
  { id: 'settings', label: sections.settings.title, icon: Settings, Body: SettingsSection },
  { id: 'connections', label: sections.connections.title, icon: Plug, Body: ConnectionsSection },
  { id: 'memory', label: 'Memory', icon: Brain, Body: MemorySection },
  { id: 'usage', label: COPY.usage.title, icon: Gauge, Body: UsageSection },
].map(section => ({ ...section, route: `/customize/${section.id}` }))

/** Every setting, in four sections under one heading. */
export function CustomizeScreen() {
  const { sectionId } = useParams()
  const section = CUSTOMIZE_SECTIONS.find(({ id }) => id === sectionId)
  // The id 'memories' leads to the memory section, and a missing or unknown id to the settings.
  // With replace, the unmatched address leaves the history, so going back does not land on it and
  // get redirected again.
  if (!section) {
    return <Navigate to={sectionId === 'memories' ? '/customize/memory' : '/customize/settings'} replace />
  }
  return (
    <>
      <AppHeader />
      {/* It clips only to get the same gutters as the body below, which scrolls. */}
      <div className={`shrink-0 overflow-hidden ${SCROLL_GUTTERS}`}>
        <div className={`${COLUMN} flex flex-col gap-4 pb-3`}>
          <h1 className="font-semibold text-2xl">{title}</h1>
          <SegmentedLinks label={navLabel} links={CUSTOMIZE_SECTIONS} current={section} />
        </div>
      </div>
      <section.Body />
    </>
  )
}
