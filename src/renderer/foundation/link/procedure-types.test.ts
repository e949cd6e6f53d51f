import { expectTypeOf, test } from 'vitest'
import type { IpcSettings } from '../../../shared/settings/settings.ts'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import type { InputArguments, OutputOf, Path } from './procedure-types.ts'

// The compiler runs these: they fail when a new version of the router's library turns its types into "any".
test('paths, inputs and answers have the types that the router gives them', () => {
  expectTypeOf<'auth.byoKey.status'>().toExtend<Path<'query'>>()
  expectTypeOf<'settings.update'>().not.toExtend<Path<'query'>>()
  expectTypeOf<InputArguments<'conversations.get'>>().toEqualTypeOf<[{ conversationId: string }]>()
  expectTypeOf<OutputOf<'settings.get'>>().toEqualTypeOf<IpcSettings>()
  expectTypeOf<OutputOf<'approvals.pending'>>().toEqualTypeOf<PresentedApproval[]>()
})
