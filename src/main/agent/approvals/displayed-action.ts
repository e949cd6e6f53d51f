/*
 * Turns each kind of approval request into the action that is shown on a card and judged by the
 * default rules. Text such as paths, hosts and operations is escaped on the way, and its token
 * remembers whether anything had to be replaced, which the rules use to withhold an offer for a
 * whole task. The finished action can then be shortened to one line, built from the escaped text
 * and not from the raw request.
 */
import { operationWords } from '../../../shared/connections.ts'
import type {
  CommandApprovalRequest,
  DisplayToken,
  FileChangeApprovalRequest,
  NetworkApprovalRequest,
  ParsedAction,
} from '../../../shared/tasks/approvals.ts'
import type { AskableAction, BrowserApprovalRequest, ConnectorApprovalRequest } from './approval-requests.ts'
import { escapeForDisplay, escapeLines, toDisplayTokens } from './display-token.ts'

const MAX_SUMMARY_CHARS = 200

/**
 * The text keeps line breaks and tabs for reading, but the flag comes from the stricter escaping
 * that replaces them too. So "a\nb" stays on two lines and still counts as escaped.
 */
export const commandAction = (request: CommandApprovalRequest): AskableAction => ({
  kind: 'command',
  command: { text: escapeLines(request.command), escaped: escapeForDisplay(request.command).escaped },
  argvTokens: toDisplayTokens(request.argvTokens),
  resolvedPaths: toDisplayTokens(request.resolvedPaths),
  cwd: escapeForDisplay(request.cwd),
  sandboxed: request.sandbox.sandboxed,
  networkAllowed: request.sandbox.networkAllowed,
  networkRequested: request.networkRequested,
  reversible: false,
})

export const fileChangeAction = (request: FileChangeApprovalRequest): AskableAction => ({
  kind: 'fileChange',
  paths: toDisplayTokens(request.paths),
  diffStat: request.diffStat,
  deferredExecutionPaths: toDisplayTokens(request.deferredExecutionPaths),
  patchPreview: escapeLines(request.patchPreview),
  reversible: request.reversible,
})

/**
 * An empty punycode host falls back to the plain one, and without a redirect address the key is
 * left out altogether.
 */
export const networkAction = (request: NetworkApprovalRequest): ParsedAction => ({
  kind: 'network',
  method: request.method.toUpperCase(),
  host: escapeForDisplay(request.punycodeHost || request.host),
  homoglyphWarning: request.homoglyphWarning,
  requestedUrl: escapeForDisplay(request.requestedUrl),
  ...(request.postRedirectUrl && { postRedirectUrl: escapeForDisplay(request.postRedirectUrl) }),
  bodyBytes: request.bodyBytes,
})

/**
 * The card shows the input with names beside its ids, not the inputSummary that the fingerprint
 * covers.
 */
export const connectorAction = (request: ConnectorApprovalRequest): AskableAction => ({
  kind: 'connector',
  connector: escapeForDisplay(request.connectorId),
  operation: escapeForDisplay(request.operation),
  allowTaskGrant: request.allowTaskGrant,
  inputSummary: escapeForDisplay(request.shownInput),
})

export const browserAction = (request: BrowserApprovalRequest): AskableAction => ({
  kind: 'browser',
  action: escapeForDisplay(request.action),
  origin: escapeForDisplay(request.origin),
  tabId: escapeForDisplay(request.tabId),
  allowTaskGrant: request.allowTaskGrant,
  inputSummary: asTwoLines(request.inputSummary),
})

/** Only the last line feed is ours, before the action's JSON, which has none. Any other comes from the web page. */
function asTwoLines(summary: string): DisplayToken {
  // The lookahead allows a split only where no further line feed follows, so there are at most two
  // parts: "a\nb\nc" becomes "a⟨U+000A⟩b" and "c".
  const lines = summary.split(/\n(?=[^\n]*$)/).map(line => escapeForDisplay(line))
  return { text: lines.map(({ text }) => text).join('\n'), escaped: lines.some(({ escaped }) => escaped) }
}

/** One line for logs, notifications and the model, which reads it behind "Your earlier request to". */
export const describeAction = (action: ParsedAction): string => summaryOf(action).slice(0, MAX_SUMMARY_CHARS)

function summaryOf(action: ParsedAction): string {
  switch (action.kind) {
    case 'command':
      // Line feeds survive in the command's text, so they are replaced here to keep the summary on
      // one line.
      return `run ${action.command.text.replaceAll('\n', ' ⏎ ')}`
    case 'fileChange': {
      const { added, removed } = action.diffStat
      return `edit ${action.paths.length} file(s) (+${added}/-${removed})`
    }
    case 'network':
      return `${action.method} ${action.host.text}`
    case 'connector':
      return operationWords(action.connector.text, action.operation.text)
    case 'browser':
      return `${action.action.text} on ${action.origin.text}`
  }
}
