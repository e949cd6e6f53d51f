/*
 * Carries out one browser tool call for a task, from the raw arguments to the answer for the
 * agent. The arguments are parsed, the browser is connected, and the call is refused if a person
 * has control; then the named tab is made active, a mutation is noted at the gate, and the action
 * is performed. Most results go back as JSON, but a screenshot is stored as an artifact of the
 * conversation.
 */
import type { BrowserAction } from '../../../shared/browser.ts'
import { type BrowserService, isBrowserMutationAction } from '../../browser/index.ts'
import type { ArtifactStore } from '../../documents/artifacts/artifact-store.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'
import { optionalRawString } from '../tools/tool-arguments.ts'
import { dynamicToolResult, type ToolHandler } from '../tools/tool-call.ts'
import { browserAction } from './browser-arguments.ts'
import type { MutationGate } from './mutation-gate.ts'

export interface BrowserToolOptions {
  browser: BrowserService
  gate: MutationGate
  artifacts: Pick<ArtifactStore, 'createGeneratedBinary'>
  threads: Pick<ThreadRegistry, 'conversationForThread'>
}

/**
 * The keys are the values of `control` other than `agent`, so the value itself picks the refusal.
 */
const CONTROL_REFUSALS = {
  takeover:
    'The browser is with the person — you asked them to take over. You cannot use it until they hand it back; report what you need and end your turn.',
  human:
    'The person has control of this browser. You cannot take it back — continue with other work or end your turn; they will hand it back when ready.',
}

const REFUSED_DOWNLOAD = 'The page began a download, which this browser does not keep. No file was saved.'

/** The others open a tab, or name one themselves. */
const isOnActiveTab = (action: BrowserAction): boolean =>
  !['tabList', 'tabSwitch', 'tabClose'].includes(action.kind) && !('newTab' in action && action.newTab)

/** Lets the agent drive its task's browser, which the first call opens. */
export function browserTool({ browser, gate, artifacts, threads }: BrowserToolOptions): ToolHandler {
  return async function handleBrowserTool({ threadId, turnId, callId, args }) {
    // Parsing comes first, so that bad arguments fail before a browser is opened for the task.
    const action = browserAction(args)
    const { control, activeTabId } = await browser.connect(threadId)
    if (control !== 'agent') return dynamicToolResult(false, CONTROL_REFUSALS[control])

    const tabId = optionalRawString(args, 'tab_id')
    // The switch lasts: later calls without a `tab_id` act on this tab too. If the tab does not
    // exist, the call fails here, before the action could run on the wrong one.
    if (tabId && tabId !== activeTabId && isOnActiveTab(action))
      await browser.perform(threadId, 'agent', { kind: 'tabSwitch', tabId })

    // Has to come before `perform`, because the gate answers `false` for a mutation it was not
    // told about. It also hands over the turn and call ids, which `perform` is not given.
    if (isBrowserMutationAction(action)) gate.note(action, { turnId, callId })
    const result = await browser.perform(threadId, 'agent', action)
    if (!('kind' in result && result.kind === 'screenshot')) {
      // Many sites prepare a file for a while after the click, and then say that it was saved.
      const note = browser.takeRefusedDownload(threadId) && { refusedDownload: REFUSED_DOWNLOAD }
      // The model cannot see the icons, and three of them would fill its answer. Of downloads the note tells.
      const tabs = 'tabs' in result && {
        tabs: result.tabs.map(({ faviconUrl: _, refusedDownload: __, ...tab }) => tab),
      }
      // `tabs` comes after `result` so that the trimmed list replaces the full one. A part that
      // does not apply is falsy and spreads to nothing.
      return dynamicToolResult(true, { ...result, ...tabs, ...note })
    }

    // An artifact has to belong to a conversation, so without one the picture is dropped and the
    // call reported as failed.
    const conversationId = threads.conversationForThread(threadId)
    if (!conversationId) return dynamicToolResult(false, 'The task owning this browser no longer exists.')
    const { url, width, height } = result
    const artifact = await artifacts.createGeneratedBinary({
      conversationId,
      producerTurnId: turnId,
      name: `browser-${Date.now()}.png`,
      format: 'image',
      mime: result.mimeType,
      content: Buffer.from(result.base64, 'base64'),
      sourceReferences: [],
    })
    // The agent's answer holds the artifact and the page's address and size, but not the base64
    // data.
    return dynamicToolResult(true, { artifact, page: { url, width, height } }, [artifact])
  }
}
