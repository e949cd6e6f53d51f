import type { Dialogs } from '../../contract.ts'
import type { JavaScriptDialog } from '../pages/page.ts'

const MAX_DETAIL_CHARS = 2000

/** Shows a page's `alert`, `confirm`, `prompt` or leave-page question, and resolves to whether it was accepted. */
export async function askPerson(dialogs: Dialogs, dialog: JavaScriptDialog): Promise<boolean> {
  const site = siteOf(dialog.url)
  const { message, detail, buttons } =
    dialog.type === 'beforeunload'
      ? {
          message: `Leave ${site}?`,
          detail: 'Changes you made may not be saved.',
          buttons: ['Leave', 'Stay'],
        }
      : {
          // The heading is ours and names the site, so that a page cannot speak as the application.
          message: `${site} says`,
          detail: [dialog.message, dialog.defaultPrompt].join('\n\n').trim().slice(0, MAX_DETAIL_CHARS),
          buttons: dialog.type === 'alert' ? ['OK'] : ['OK', 'Cancel'],
        }
  const cancelId = buttons.length - 1
  return (await dialogs.message({ title: site, message, detail, buttons, cancelId })) === 0
}

export const siteOf = (url: string): string => (URL.canParse(url) && new URL(url).host) || 'This page'
