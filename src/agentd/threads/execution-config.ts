/*
 * Turns an untyped value into a complete execution configuration. A value whose version is not 1
 * is dropped whole for the fallback, in which the sandbox is off, approval is 'never' and the
 * network is denied. With version 1, each member is read on its own, so a wrong one leaves its
 * neighbours as they were given. The readers made by oneOf handle the named choices, and a mission
 * is kept only if it sets a usable limit.
 */
import type { ExecutionConfig } from '../../shared/daemon/threads.ts'
import type { EffortLevel, ModelTier } from '../../shared/model-routes.ts'
import type { MissionLimits } from '../../shared/tasks/missions.ts'
import { recordOf, stringOf, stringsOf } from '../lenient-json.ts'

const FALLBACK_INSTRUCTIONS = 'Complete the requested work carefully and report unverified boundaries.'

/** Takes one of the named values, else the fallback. */
const oneOf =
  <T extends string>(fallback: T, ...others: T[]) =>
  (value: unknown): T =>
    others.find(other => other === value) ?? fallback

/**
 * The first argument is the fallback and need not be repeated among the others: 'auto' matches
 * none of them and so comes back as the fallback, just as 'Lite' or a missing tier does.
 */
export const readTier = oneOf<ModelTier>('auto', 'lite', 'pro', 'custom')
export const readEffort = oneOf<EffortLevel>('high', 'low', 'medium', 'xhigh', 'max')
/**
 * A wrong policy in a version 1 configuration becomes 'on-request', whereas the fallback
 * configuration says 'never'.
 */
const readApprovalPolicy = oneOf<ExecutionConfig['approvalPolicy']>('on-request', 'always', 'never')
export const readFileEdits = oneOf<ExecutionConfig['fileEdits']>('ask', 'auto-reversible')
const readNetworkMode = oneOf<ExecutionConfig['networkMode']>('deny', 'ask-unrestricted')

/** What a thread may do when nobody said so: nothing that touches the machine. */
export function fallbackExecutionConfig(cwd: string, journalDir: string): ExecutionConfig {
  return {
    version: 1,
    modelTier: 'auto',
    effort: 'high',
    workspaceRoot: null,
    baseInstructions: FALLBACK_INSTRUCTIONS,
    sandbox: {
      enabled: false,
      readableRoots: [],
      writableRoots: [],
      readDenylist: [],
      execDenylist: [],
      userDataDir: cwd,
      journalDir,
    },
    approvalPolicy: 'never',
    fileEdits: 'ask',
    networkMode: 'deny',
    webEnabled: false,
    dynamicTools: [],
  }
}

function readMission(value: unknown): MissionLimits | undefined {
  const members = recordOf(value)
  // Zero, negative, infinite and non-number limits count as no limit, and fractions are cut off:
  // 1500.9 becomes 1500, the string '1500' becomes null.
  const bound = (limit: unknown): number | null =>
    typeof limit === 'number' && Number.isFinite(limit) && limit > 0 ? Math.trunc(limit) : null
  const spendCapMicroUsd = bound(members.spendCapMicroUsd)
  const activeTimeLimitMs = bound(members.activeTimeLimitMs)
  // One limit is enough: a cap of 5000 without a time limit gives 5000 and null.
  return spendCapMicroUsd === null && activeTimeLimitMs === null
    ? undefined
    : { spendCapMicroUsd, activeTimeLimitMs }
}

/** Names the optional members too, so that the compiler asks for each new one. */
type EveryMember = { [Name in keyof Required<ExecutionConfig>]: ExecutionConfig[Name] }

/** Reads the host's configuration member by member; a wrong one takes its careful default. */
export function readExecutionConfig(value: unknown, cwd: string, journalDir: string): ExecutionConfig {
  const members = recordOf(value)
  // cwd and journalDir serve only this fallback; a version 1 value brings its own directories.
  if (members.version !== 1) return fallbackExecutionConfig(cwd, journalDir)
  const sandbox = recordOf(members.sandbox)
  return {
    version: 1,
    modelTier: readTier(members.modelTier),
    effort: readEffort(members.effort),
    workspaceRoot: stringOf(members.workspaceRoot) || null,
    baseInstructions: stringOf(members.baseInstructions) || FALLBACK_INSTRUCTIONS,
    developerInstructions:
      typeof members.developerInstructions === 'string' ? members.developerInstructions : undefined,
    sandbox: {
      enabled: sandbox.enabled === true,
      readableRoots: stringsOf(sandbox.readableRoots),
      writableRoots: stringsOf(sandbox.writableRoots),
      readDenylist: stringsOf(sandbox.readDenylist),
      execDenylist: stringsOf(sandbox.execDenylist),
      userDataDir: stringOf(sandbox.userDataDir),
      journalDir: stringOf(sandbox.journalDir),
    },
    approvalPolicy: readApprovalPolicy(members.approvalPolicy),
    fileEdits: readFileEdits(members.fileEdits),
    networkMode: readNetworkMode(members.networkMode),
    webEnabled: members.webEnabled === true,
    dynamicTools: stringsOf(members.dynamicTools),
    mission: readMission(members.mission),
  } satisfies EveryMember
}
