/*
 * Shows one of two tabs under a common heading, chosen by the route's `tab` parameter. Each tab is
 * a plain record of label, route, subtitle and body component, so links, subtitle and content are
 * read from the same place.
 */
import { useParams } from 'react-router'
import { BRAND } from '../../../shared/brand.ts'
import { SegmentedLinks } from '../../foundation/kit/choices/segmented-links.tsx'
import { EdgeFade } from '../../foundation/kit/sections/edge-fade.tsx'
import { COLUMN, SCROLL_GUTTERS } from '../../foundation/kit/sections/section-scaffold.tsx'
import { AppHeader } from '../../shell/index.ts'
import { FilesTab } from './files/files-tab.tsx'
import { SavedTasksSection } from './saved-tasks/saved-tasks-section.tsx'

/**
 * `Body` holds the component itself, not an element, so a tab's content mounts only while that tab
 * is current.
 */
const FILES = {
  label: 'Files',
  route: '/files',
  subtitle: `Everything ${BRAND.name} has made, newest first.`,
  Body: FilesTab,
}
const WORKFLOWS = {
  label: 'Workflows',
  route: '/files/workflows',
  subtitle: 'Tasks you saved to run again.',
  Body: SavedTasksSection,
}
const LIBRARY_TABS = [FILES, WORKFLOWS]

/** The Library: the files that tasks have made, and the tasks that were saved to run again. */
export function FilesScreen() {
  // Any other value, or none, falls back to the files. Switching tabs changes the component type,
  // so React unmounts the old body and its local state goes.
  const tab = useParams().tab === 'workflows' ? WORKFLOWS : FILES
  return (
    <>
      <AppHeader />
      <div className={`relative min-h-0 flex-1 scroll-py-6 overflow-y-auto ${SCROLL_GUTTERS}`}>
        <EdgeFade edge="top" className="z-10 -mb-2 h-2" />
        <div className={`${COLUMN} flex flex-col pb-10`}>
          <h1 className="font-semibold text-2xl">Library</h1>
          <p className="mt-1 mb-4 text-muted-foreground text-ui">{tab.subtitle}</p>
          <SegmentedLinks label="Library" links={LIBRARY_TABS} current={tab} />
          <section aria-label={tab.label} className="mt-6 flex flex-col gap-6">
            <tab.Body />
          </section>
        </div>
      </div>
    </>
  )
}
