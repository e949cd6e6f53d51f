import type { Tab } from '../tab.ts'

/** A sign-in can lead over several pages that only send the browser on. */
const MAX_LOOKS = 10

/**
 * A look at the page often follows a click that navigates, and fails when its document is replaced under it. It has
 * then merely come too early. The answer is `instead`, or that of another look.
 * Never use this for an interaction, which was approved for the old document.
 */
export async function acrossNavigation<T>(tab: Tab, look: () => Promise<T>, instead?: T): Promise<T> {
  for (let looks = 1; ; looks++) {
    const { revision } = tab
    const wasLoading = tab.page.isLoading
    try {
      return await look()
    } catch (error) {
      const isEarly = !tab.page.destroyed && (wasLoading || tab.revision !== revision)
      if (!isEarly || looks === MAX_LOOKS) throw error
      if (instead !== undefined) return instead
    }
  }
}
