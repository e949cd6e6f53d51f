/*
 * Reduces a network, connector or browser request to a SHA-256 hex digest, built from a leading
 * kind word and the normalized facts of the action.
 */
import { hash } from 'node:crypto'
import type { NetworkApprovalRequest } from '../../../shared/tasks/approvals.ts'
import type { BrowserApprovalRequest, ConnectorApprovalRequest } from './approval-requests.ts'

/**
 * The separator keeps neighbouring parts apart: `ab`, `c` and `a`, `bc` give different digests.
 */
const fingerprintOf = (parts: readonly (string | number)[]): string => hash('sha256', parts.join('\u0001'))

function normalizeHost(host: string): string {
  // ` A.Example. ` becomes `a.example`; one trailing dot is dropped, not several.
  return host.normalize('NFC').trim().toLowerCase().replace(/\.$/, '')
}

/** Covers the whole address: a query or a fragment can carry data away as well as a body. */
export function fingerprintNetwork(request: NetworkApprovalRequest): string {
  const { method, host, punycodeHost, requestedUrl, postRedirectUrl = '', bodyBytes } = request
  return fingerprintOf([
    'network',
    method.toUpperCase(),
    normalizeHost(punycodeHost || host),
    requestedUrl.normalize('NFC'),
    postRedirectUrl.normalize('NFC'),
    bodyBytes,
  ])
}

export function fingerprintConnector(request: ConnectorApprovalRequest): string {
  const { connectorId, operation, inputSummary } = request
  return fingerprintOf(['connector', ...[connectorId, operation, inputSummary].map(toNfc)])
}

export function fingerprintBrowser({ action, origin, tabId, inputSummary }: BrowserApprovalRequest): string {
  return fingerprintOf(['browser', ...[action, origin, tabId, inputSummary].map(toNfc)])
}

/**
 * Composed and decomposed spellings of a letter hash alike. The functions above may use this
 * constant because they run after the module has loaded.
 */
const toNfc = (text: string): string => text.normalize('NFC')
