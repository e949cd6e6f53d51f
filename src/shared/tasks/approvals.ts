import type { DiffStat, Rung, SandboxDecision } from '../daemon/thread-items.ts'

export interface GuardianAssessment {
  risk: 'low' | 'medium' | 'high'
  rationale: string
  cached: boolean
}

/** What every approval request holds, whatever its kind. */
export interface ApprovalRequestBase {
  threadId: string
  turnId: string
  callId: string
  rung: Rung
  policyReason: string
}

/** Asks the person about one shell command. The fingerprint is recomputed from these very fields. */
export interface CommandApprovalRequest extends ApprovalRequestBase {
  fingerprint: string
  guardian?: GuardianAssessment
  command: string
  argvTokens: string[]
  /** The read paths followed by the write paths. */
  resolvedPaths: string[]
  readPaths: string[]
  writePaths: string[]
  cwd: string
  sandbox: SandboxDecision
  networkRequested: boolean
  reversible: false
}

export interface FileChangeApprovalRequest extends ApprovalRequestBase {
  fingerprint: string
  guardian?: GuardianAssessment
  patchPreview: string
  paths: string[]
  cwd: string
  diffStat: DiffStat
  /** The written paths that later run outside the sandbox. */
  deferredExecutionPaths: string[]
  reversible: boolean
}

/** Asks for one network action on its own. Always refused: the network comes with one exact command or not at all. */
export interface NetworkApprovalRequest extends ApprovalRequestBase {
  method: string
  host: string
  punycodeHost: string
  homoglyphWarning: boolean
  requestedUrl: string
  postRedirectUrl?: string
  bodyBytes: number
}

export interface ApprovalDecision {
  decision: 'allow_once' | 'deny' | 'hold'
  /** Present when the person decided, also through a grant they gave earlier. */
  source?: 'person'
  reason?: string
  confirmationToken?: string
}

/** A text whose control and direction characters have been made visible. */
export interface DisplayToken {
  text: string
  escaped: boolean
}

export type ParsedAction =
  | {
      kind: 'command'
      command: DisplayToken
      argvTokens: DisplayToken[]
      resolvedPaths: DisplayToken[]
      cwd: DisplayToken
      sandboxed: boolean
      networkAllowed: boolean
      networkRequested: boolean
      reversible: false
    }
  | {
      kind: 'fileChange'
      paths: DisplayToken[]
      diffStat: DiffStat
      deferredExecutionPaths: DisplayToken[]
      patchPreview: string
      reversible: boolean
    }
  | {
      kind: 'network'
      method: string
      host: DisplayToken
      homoglyphWarning: boolean
      requestedUrl: DisplayToken
      postRedirectUrl?: DisplayToken
      bodyBytes: number
    }
  | {
      kind: 'connector'
      connector: DisplayToken
      operation: DisplayToken
      allowTaskGrant: boolean
      inputSummary: DisplayToken
    }
  | {
      kind: 'browser'
      action: DisplayToken
      origin: DisplayToken
      tabId: DisplayToken
      allowTaskGrant: boolean
      inputSummary: DisplayToken
    }

/** Trust that a card may offer for the rest of its task. */
export interface GrantOffer {
  scope: 'commands' | 'browser' | 'connector'
  key: string
  label: string
}

/** One approval card. Absent facts are null: a card is stored as JSON while it is held. */
export interface PresentedApproval {
  requestId: string
  kind: 'command' | 'fileChange' | 'connector' | 'browser'
  threadId: string
  turnId: string
  callId: string
  rung: Rung
  policyReason: string
  guardian: GuardianAssessment | null
  fingerprint: string
  action: ParsedAction
  destructive: boolean
  /** What the person must type to allow a destructive action. */
  confirmationPhrase: string | null
  grantOffer: GrantOffer | null
  presentedAt: number
  acceptDecisionsAfter: number
  expiresAt: number
  counters: { session: number; lastFiveMinutes: number; lastHour: number; hardStopThreshold: number }
  held: boolean
}

/** The person's answer to a card. */
export interface ApprovalResponse {
  requestId: string
  fingerprint: string
  decision: 'allow_once' | 'allow_task' | 'deny' | 'hold'
  confirmationToken?: string
  reason?: string
}
