/*
 * Lays out the connections page: sign-in and keys in the first card, then a card for each group of
 * cloud providers, then the system's apps. The order of `CLOUD_PROVIDER_GROUPS` is the order on
 * the page. The page fetches nothing itself; its rows and panels ask for their own state.
 */
import { SignInPanel } from '../../foundation/account/index.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { AfterFirstPaint } from '../../foundation/kit/sections/after-first-paint.tsx'
import { Card, CardHeader } from '../../foundation/kit/sections/card.tsx'
import { SectionScaffold } from '../../foundation/kit/sections/section-scaffold.tsx'
import { CloudProviderRow } from './cloud/cloud-provider-row.tsx'
import { CLOUD_PROVIDER_GROUPS } from './cloud/cloud-providers.ts'
import { GitHubRow } from './cloud/github-row.tsx'
import { ConnectedAppsCard } from './connected-apps-card.tsx'
import { ProviderKeyPanel, VoiceKeyPanel } from './key-panels.tsx'

/**
 * Google Workspace is drawn straight away, while Work and Developer go through `AfterFirstPaint`.
 * Moving a group to the front of the list therefore also changes when it is drawn.
 */
const [firstGroup, ...lowerGroups] = CLOUD_PROVIDER_GROUPS

/** Everything that a task can use beyond the person's own files. */
export function ConnectionsSection() {
  return (
    <SectionScaffold subtitle={COPY.customize.sections.connections.subtitle}>
      <Card>
        <SignInPanel variant="row" />
        <ProviderKeyPanel />
        <VoiceKeyPanel />
      </Card>
      <GroupCard {...firstGroup} />
      <AfterFirstPaint>
        {lowerGroups.map(group => (
          <GroupCard key={group.label} {...group} />
        ))}
        <ConnectedAppsCard />
      </AfterFirstPaint>
    </SectionScaffold>
  )
}

/**
 * GitHub has its own row because it also takes a token.
 */
function GroupCard({ label, providers }: (typeof CLOUD_PROVIDER_GROUPS)[number]) {
  return (
    <Card>
      <CardHeader title={label} />
      {providers.map(id =>
        id === 'github' ? <GitHubRow key={id} /> : <CloudProviderRow key={id} provider={id} />,
      )}
    </Card>
  )
}
