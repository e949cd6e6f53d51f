import { baseName } from '../../../node/sandbox/programs.ts'
import type { DisplayToken, GrantOffer } from '../../../shared/tasks/approvals.ts'
import { type AskableAction, UNKNOWN_ORIGIN } from './approval-requests.ts'

const FORCE_PUSH = new Set(['--force', '--force-with-lease', '-f'])
/** Programs that schedule other programs to run later, unattended. */
const SCHEDULERS = new Set(['launchctl', 'crontab', 'at'])
const MONEY = 'payment|charge|checkout|transfer|payout|refund|invoice'
const SHARP_CONNECTOR_OPERATION = new RegExp(`${MONEY}|(^|\\.)(delete|destroy|remove|purge)`, 'i')
/** Connector operations that the person must approve one by one, whatever they declare. */
export const NON_GRANTABLE_CONNECTOR_OPERATION = new RegExp(
  `${SHARP_CONNECTOR_OPERATION.source}|(^|\\.)(send|publish|share|invite|permission)`,
  'i',
)
const GRANTABLE_TOKEN = /^[\w.:/-]{1,120}$/

/** Also where the push follows another command, as in "cd app && git push --force". */
const forcesPush = (tokens: readonly string[]): boolean =>
  tokens
    .join('\n')
    .split(/\n(?:&&?|\|\|?|;)\n/)
    .map(command => command.split('\n'))
    .some(
      words =>
        words.some(word => baseName(word) === 'git') &&
        words.includes('push') &&
        words.some(word => FORCE_PUSH.has(word)),
    )

/** A destructive action needs a typed confirmation, and no trust beyond it is offered. */
export function classifyDestructiveByDefault(action: AskableAction): boolean {
  switch (action.kind) {
    case 'command': {
      const tokens = action.argvTokens.map(({ text }) => text)
      const program = baseName(tokens[0] ?? '')
      const removes = !action.sandboxed && (program === 'rm' || tokens.includes('rm'))
      return forcesPush(tokens) || removes || SCHEDULERS.has(program)
    }
    case 'fileChange':
      return action.diffStat.removed > 0 && action.diffStat.added === 0
    case 'connector':
      return SHARP_CONNECTOR_OPERATION.test(action.operation.text)
    case 'browser':
      return false
  }
}

/** What the card may offer for the rest of the task. A later action is matched by the offer's key alone. */
export function offerTaskGrantByDefault(action: AskableAction, destructive: boolean): GrantOffer | null {
  if (destructive) return null
  switch (action.kind) {
    case 'command':
      if (!action.sandboxed || action.networkRequested || action.networkAllowed) return null
      return {
        scope: 'commands',
        key: 'commands:sandboxed',
        label: 'Allow sandboxed commands for the rest of this task',
      }
    case 'browser': {
      const { origin, action: act, allowTaskGrant } = action
      if (!allowTaskGrant || origin.text === UNKNOWN_ORIGIN || !isGrantable(origin) || !isGrantable(act))
        return null
      return {
        scope: 'browser',
        key: `browser:${origin.text}:${act.text}`,
        label: `Allow ${act.text} on ${origin.text} for the rest of this task`,
      }
    }
    case 'connector': {
      const { connector, operation, allowTaskGrant } = action
      if (!allowTaskGrant || !isGrantable(connector) || !isGrantable(operation)) return null
      if (NON_GRANTABLE_CONNECTOR_OPERATION.test(operation.text)) return null
      return {
        scope: 'connector',
        key: `connector:${connector.text}:${operation.text}`,
        label: `Allow ${operation.text} in ${connector.text} for the rest of this task`,
      }
    }
    case 'fileChange':
      return null
  }
}

const isGrantable = ({ text, escaped }: DisplayToken): boolean => !escaped && GRANTABLE_TOKEN.test(text)
