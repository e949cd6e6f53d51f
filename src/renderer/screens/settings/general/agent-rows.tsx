/*
 * Shows the defaults for the agent and the model as settings rows. It keeps no state: each row
 * reads its value from the settings passed in and answers a change with a patch that names only
 * the fields it touches.
 */
import { TIER_COPY } from '../../../../shared/model-routes.ts'
import type { SettingsPatch } from '../../../../shared/settings/settings.ts'
import { COPY } from '../../../foundation/copy/index.ts'
import { SegmentedControl } from '../../../foundation/kit/choices/segmented-control.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'
import { type AppSettings, effortForTier, PUBLIC_TIERS } from '../../../foundation/settings/index.ts'
import { InstructionsRow } from './instructions-row.tsx'
import { SwitchRow } from './switch-row.tsx'

const { rows } = COPY.customize.sections.settings
/**
 * The options keep the order of PUBLIC_TIERS, and are built once because neither source depends on
 * the component.
 */
const MODEL_TIER_OPTIONS = PUBLIC_TIERS.map(value => ({ value, label: TIER_COPY[value].label }))

interface AgentRowsProps {
  settings: AppSettings
  onChange: (patch: SettingsPatch) => void
}

/** What every new task starts with. The first row counts in all tasks at once. */
export function AgentRows({ settings: { agent, model }, onChange }: AgentRowsProps) {
  // The file edits switch stands for two words: on writes 'auto-reversible', off writes 'ask', and
  // any other stored value shows as off. A new tier is sent together with its effort in one patch,
  // so the tier is not saved beside the effort that belonged to the tier before it.
  return (
    <>
      <SwitchRow
        {...rows.fileEdits}
        checked={agent.fileEdits === 'auto-reversible'}
        onChange={on => onChange({ agent: { fileEdits: on ? 'auto-reversible' : 'ask' } })}
      />
      <SwitchRow
        {...rows.web}
        checked={agent.webEnabledByDefault}
        onChange={webEnabledByDefault => onChange({ agent: { webEnabledByDefault } })}
      />
      <SettingsRow
        {...rows.model}
        control={
          <SegmentedControl
            label="Default model"
            value={model.tier}
            options={MODEL_TIER_OPTIONS}
            onChange={tier => onChange({ model: { tier, effort: effortForTier(tier) } })}
          />
        }
      />
      <InstructionsRow
        stored={agent.instructions}
        onSave={instructions => onChange({ agent: { instructions } })}
      />
    </>
  )
}
