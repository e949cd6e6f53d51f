import { SignInPanel } from '../../foundation/account/index.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { Card, CardHeader } from '../../foundation/kit/sections/card.tsx'
import { SectionScaffold } from '../../foundation/kit/sections/section-scaffold.tsx'
import { CloudProviderRow } from './cloud/cloud-provider-row.tsx'
import { CLOUD_PROVIDER_GROUPS } from './cloud/cloud-providers.ts'
import { GitHubRow } from './cloud/github-row.tsx'
import { ConnectedAppsCard } from './connected-apps-card.tsx'
import { ProviderKeyPanel, VoiceKeyPanel } from './key-panels.tsx'

/** Everything that a task can use beyond the person's own files. */
export function ConnectionsSection() {
  return (
    <SectionScaffold subtitle={COPY.customize.sections.connections.subtitle}>
      <Card>
        <SignInPanel variant="row" />
        <ProviderKeyPanel />
        <VoiceKeyPanel />
      </Card>
      {CLOUD_PROVIDER_GROUPS.map(({ label, providers }) => (
        <Card key={label}>
          <CardHeader title={label} />
          {providers.map(id =>
            id === 'github' ? <GitHubRow key={id} /> : <CloudProviderRow key={id} provider={id} />,
          )}
        </Card>
      ))}
      <ConnectedAppsCard />
    </SectionScaffold>
  )
}
