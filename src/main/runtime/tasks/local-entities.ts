import { BRAND } from '../../../shared/brand.ts'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import { type EntityStores, getEntity, moveThreads, upsertAgent, upsertPerson } from '../../db/index.ts'
import { AGENT_INSTRUCTIONS } from './execution-config.ts'

/** Writes the person and the agent who take part in every task. */
export function ensureLocalEntities(stores: EntityStores, workspace: string): void {
  upsertPerson(stores, {
    organizationId: 'local',
    userId: 'user',
    displayName: 'You',
    email: 'you@local.invalid',
  })
  // The data may come from a computer where the person's home folder has another name.
  const earlier = getEntity(stores.entities, LOCAL_AGENT_ID)?.repositoryPath
  if (earlier) moveThreads(stores.app, earlier, workspace)
  upsertAgent(stores, {
    id: LOCAL_AGENT_ID,
    displayName: BRAND.name,
    ownerUserId: LOCAL_USER_ID,
    repositoryPath: workspace,
    instructions: AGENT_INSTRUCTIONS,
  })
}
