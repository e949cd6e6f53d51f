/*
 * Shows which model tier a task uses, as a dropdown when the caller passes a change handler and
 * otherwise as fixed text under a tooltip. The control keeps no state: a chosen tier goes out
 * through the handler and comes back as a prop. A missing tier counts as `auto` in both forms.
 */
import { type EffortLevel, type ModelTier, routeForTier, TIER_COPY } from '../../../shared/model-routes.ts'
import { IconTooltip } from '../../foundation/kit/popups/tooltip.tsx'
import { PUBLIC_TIERS, type PublicTier, publicTier } from '../../foundation/settings/index.ts'
import { ComposerSelect } from './composer-select.tsx'

export interface ModelChoice {
  modelTier?: ModelTier
  modelEffort?: EffortLevel
  /** Without it the control is read-only. */
  onModelTierChange?: (tier: PublicTier) => void
}

const TIERS = PUBLIC_TIERS.map(value => ({ value, ...TIER_COPY[value] }))

const EFFORT_LABELS: Record<EffortLevel, string> = {
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra high',
  max: 'Max',
}

/**
 * An effort that was not set falls back to the one on the tier's route, so the spoken label still
 * names an effort.
 */
const effortLabel = (effort: EffortLevel | undefined, tier: ModelTier) =>
  EFFORT_LABELS[effort ?? routeForTier(tier).effort]

export function ModelTierControl(props: ModelChoice & { disabled: boolean }) {
  const { modelTier = 'auto', modelEffort, onModelTierChange } = props
  if (onModelTierChange) {
    return (
      <ComposerSelect
        label="Model tier"
        value={publicTier(modelTier)}
        choices={TIERS}
        onChange={onModelTierChange}
        disabled={props.disabled}
        align="end"
      />
    )
  }
  const { label } = TIER_COPY[modelTier]
  return (
    <IconTooltip label="The model is set when the task starts">
      <span
        role="note"
        aria-label={`${label}, ${effortLabel(modelEffort, modelTier)} effort`}
        className="px-2 font-medium"
      >
        {label}
      </span>
    </IconTooltip>
  )
}
