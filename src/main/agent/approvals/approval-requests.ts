import type {
  ApprovalRequestBase,
  GuardianAssessment,
  ParsedAction,
} from '../../../shared/tasks/approvals.ts'

/** Asks about one write through a connected service. */
export interface ConnectorApprovalRequest extends ApprovalRequestBase {
  connectorId: string
  operation: string
  /** What the operation declares of itself. */
  allowTaskGrant: boolean
  /** The input itself, which the fingerprint covers. */
  inputSummary: string
  /** The input with names beside its ids. These may become known only after the card was put off. */
  shownInput: string
}

/** The origin of a page whose address is not known. Nothing is ever allowed on it beforehand. */
export const UNKNOWN_ORIGIN = 'unknown origin'

/** Asks about one thing that the agent wants to do on a page. */
export interface BrowserApprovalRequest extends ApprovalRequestBase {
  action: string
  origin: string
  tabId: string
  /** False for what orders, pays, sends, publishes or deletes, as far as the page tells. */
  allowTaskGrant: boolean
  inputSummary: string
}

/** An action that somebody may be asked about. Network actions are always refused. */
export type AskableAction = Exclude<ParsedAction, { kind: 'network' }>

/** A request of any kind, made ready to be decided, shown and recorded. Every card is one. */
export interface Question<A extends ParsedAction = ParsedAction> extends ApprovalRequestBase {
  guardian: GuardianAssessment | null
  /** Made here, from the request's own facts. */
  fingerprint: string
  action: A
}
