/*
 * Builds the general settings section from two kinds of source. The agent, model and appearance
 * settings come from the mirror, which shows a change at once; notifications and updates are
 * groups of their own, which show it after it is saved. The rows and cards get values and save
 * functions from here, and a failed write from any of the three sources raises the same error.
 */
import { useQuery } from '@tanstack/react-query'
import { COPY } from '../../../foundation/copy/index.ts'
import { SegmentedControl } from '../../../foundation/kit/choices/segmented-control.tsx'
import { StatusText } from '../../../foundation/kit/feedback/status-text.tsx'
import { AfterFirstPaint } from '../../../foundation/kit/sections/after-first-paint.tsx'
import { Card } from '../../../foundation/kit/sections/card.tsx'
import { SectionScaffold } from '../../../foundation/kit/sections/section-scaffold.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'
import { StickyError } from '../../../foundation/kit/sections/sticky-error.tsx'
import { procedureQuery } from '../../../foundation/link/index.ts'
import { YourDataCard } from '../data/your-data-card.tsx'
import { ringLabel, toRing } from '../updates/ring.ts'
import { UpdatesCard } from '../updates/updates-card.tsx'
import { AgentRows } from './agent-rows.tsx'
import { AppearanceRows } from './appearance-rows.tsx'
import { HelpCard } from './help-card.tsx'
import { NotificationRows } from './notification-rows.tsx'
import { useMirroredSettings } from './use-mirrored-settings.ts'
import { useSettingsGroup } from './use-settings-group.ts'

const TEXT = COPY.customize.sections.settings

/** The General section. */
export function SettingsSection() {
  const mirror = useMirroredSettings()
  // Until the stored group has loaded, its value is the default one, so the rows can be drawn
  // without a loading state.
  const notifications = useSettingsGroup('notifications')
  const updates = useSettingsGroup('updates')
  // Saving another ring also puts it into the cache of this query, so the version line changes
  // without a new request. The line is left out until the info is there.
  const { data: info } = useQuery(procedureQuery('system.info'))
  // The theme row and AppearanceRows both build their change on this object. The theme row spreads
  // it for that reason: a scheme sent alone would not be a complete appearance.
  const { appearance } = mirror.settings

  // The theme row writes only the scheme, and AppearanceRows the rest. The cards for updates, data
  // and help, with the version line, sit inside AfterFirstPaint, apart from the settings above
  // them.
  return (
    <SectionScaffold subtitle={TEXT.subtitle}>
      <Card>
        <AgentRows settings={mirror.settings} onChange={mirror.save} />
        <NotificationRows flags={notifications.value} onChange={notifications.save} />
        <SettingsRow
          {...TEXT.rows.theme}
          control={
            <SegmentedControl
              label={TEXT.rows.theme.title}
              value={appearance.scheme}
              options={TEXT.themeOptions}
              onChange={scheme => mirror.save({ appearance: { ...appearance, scheme } })}
            />
          }
        />
        <AppearanceRows appearance={appearance} onChange={appearance => mirror.save({ appearance })} />
        <SettingsRow {...TEXT.rows.privacy} control={<StatusText>Local</StatusText>} />
      </Card>
      {(mirror.failed || notifications.failed || updates.failed) && <StickyError title={TEXT.error} />}
      <AfterFirstPaint>
        <UpdatesCard ring={toRing(updates.value.ring)} onRingChange={ring => updates.save({ ring })} />
        <YourDataCard />
        <HelpCard />
        {info && (
          <p className="select-text text-center text-muted-foreground text-xs">
            {COPY.app.versionLine(info.version, ringLabel(info.channel))}
          </p>
        )}
      </AfterFirstPaint>
    </SectionScaffold>
  )
}
