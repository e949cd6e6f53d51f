/*
 * Builds the feature flags, of which only fixtures varies, following the devFixtures argument.
 */
import type { FeatureFlags } from '../../ipc/procedure-context.ts'

export function featureFlags(devFixtures: boolean): FeatureFlags {
  const all = () => ({ passwords: false, evals: false, fixtures: devFixtures })
  return { all, enabled: name => all()[name] }
}
