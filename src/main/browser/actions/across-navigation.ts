import type { Tab } from '../tab.ts'

/**
 * A look at the page often follows a click that navigates, and fails when its document is replaced under it. It has
 * then merely come too early, and `instead` gives the answer: by default a second look.
 * Never use this for an interaction, which was approved for the old document.
 */
export async function acrossNavigation<T>(tab: Tab, look: () => Promise<T>, instead = look): Promise<T> {
  const { revision } = tab
  const wasLoading = tab.page.isLoading
  try {
    return await look()
  } catch (error) {
    if (!tab.page.destroyed && (wasLoading || tab.revision !== revision)) return instead()
    throw error
  }
}
