import { randomUUID } from 'node:crypto'
import type { Page, Profile } from '../../contract.ts'
import type { GuardedEngine } from '../engines/engine-pool.ts'
import { EnginePage } from '../pages/page.ts'
import { EngineView, type ViewServices } from './view.ts'

export interface ViewOptions extends ViewServices {
  /** Before the page loads anything. */
  pageMade(page: Page): void
}

/** Opens a blank view in a profile's engine. */
export async function openView(
  { engine, pages }: GuardedEngine,
  profile: Profile,
  options: ViewOptions,
): Promise<EngineView> {
  // The registry hears of the new page before `createTarget` answers, and knows it by this address.
  const url = `about:blank#${randomUUID()}`
  pages.expect(url)
  // A window for each view: of the tabs that share one, only the foremost is drawn.
  const { targetId } = await engine.send('Target.createTarget', { url, newWindow: true })
  const page = await EnginePage.attach({ engine, targetId, profile, bridge: null })
  pages.add(page)
  const view = await EngineView.create(page, options)
  options.pageMade(page)
  return view
}
