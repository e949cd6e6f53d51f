/*
 * Writes the sentences that explain a failed start. A known remedy for the underlying cause takes
 * precedence over the general explanation for the failure code. The paragraphs after that follow
 * the same conditions as the dialog's buttons, so a button and its explanation have to be changed
 * together.
 */
import { BRAND } from '../../shared/brand.ts'
import { type BootFailureCode, canRollBack, type RecoveryRequest } from './recovery-request.ts'
import { remedyFor } from './remedy.ts'

/**
 * Shared by the dialog and by whyReadOnly, so both describe the same failure in the same words.
 */
const UPDATE_FAILED = 'An update to the local database did not finish.'
const LOOKS_DAMAGED = 'It looks damaged.'

/** What the recovery dialog tells the person, and what each way out will do. */
export function recoveryDetail(request: RecoveryRequest): string {
  const { root } = request.paths
  const paragraphs = [describe(request)]
  if (request.canSetAside) {
    paragraphs.push(
      `Setting your data aside renames the folder below instead of deleting it, so nothing is lost and you can hand it to support:\n${root}`,
      'Your saved keys and sign-ins move along with it, so you will enter them anew.',
    )
  } else paragraphs.push(`The folder is:\n${root}`)
  // The "three times" below repeats the ledger's boot loop threshold in words, so it must change
  // along with that number.
  if (canRollBack(request)) {
    paragraphs.push(
      'This build has failed to start three times in a row, so you can also go back to the last version that worked. This machine will stop accepting the current build until a newer one ships.',
    )
  }
  if (request.degradable) {
    paragraphs.push(
      'Opening read-only lets you read and export everything you already have, but nothing new can be written until the problem is fixed.',
    )
  }
  return paragraphs.join('\n\n')
}

/** Why the databases can only be read from. It follows the sentence that says so. */
export function whyReadOnly({ code, cause }: { code: BootFailureCode; cause?: unknown }): string {
  // Any code other than a failed migration is described as damage.
  const failed = code === 'db-migration-failed' ? UPDATE_FAILED : LOOKS_DAMAGED
  return remedyFor(cause) ?? failed
}

function describe(request: RecoveryRequest): string {
  // The cause is looked up rather than the error itself, because the error only wraps what stopped
  // the phase.
  const remedy = remedyFor(request.error.cause)
  // With a remedy, the first sentence names just the step that failed, so that no second
  // explanation competes with the remedy. For a corrupt database that means "could not be opened"
  // plus the remedy, without "It looks damaged."
  return remedy ? `${whatFailed(request)} ${remedy}` : whatIsWrong(request)
}

function whatFailed({ code, phase }: RecoveryRequest): string {
  switch (code) {
    case 'path-refused':
      return 'The data folder could not be prepared.'
    case 'db-corrupt':
      return 'The local database could not be opened.'
    case 'db-migration-failed':
      return UPDATE_FAILED
    case 'window-create-failed':
      return 'The main window could not be created.'
    // Takes in foreign folders, unknown schemas, boot loops and unknown failures, for which the
    // phase name is the most exact thing to say.
    default:
      return `Startup stopped during the "${phase}" step.`
  }
}

function whatIsWrong(request: RecoveryRequest): string {
  const { code, degradable } = request
  // There is no default, so under strict type checks a new failure code without a sentence of its
  // own does not compile.
  switch (code) {
    case 'path-refused':
      return 'Your data folder is in a location that is not safe for a local database — inside the application itself, or inside a folder managed by a file-syncing service.'
    case 'folder-foreign':
      return `The folder named for your data already holds files that are not ${BRAND.name}’s. Nothing in it has been changed. Name an empty folder instead.`
    case 'db-corrupt':
      return `${whatFailed(request)} ${LOOKS_DAMAGED}`
    case 'db-migration-failed':
      // A degradable failure stopped before the snapshot was restored, so the text must not say that it was.
      return degradable
        ? whatFailed(request)
        : `${whatFailed(request)} The pre-update snapshot has been put back.`
    case 'db-schema-unknown':
      return `Your data was saved by a different version of ${BRAND.name}, and this version cannot read it. Nothing has been changed or deleted — installing the version you had before will open it again.`
    case 'boot-loop':
      return 'The last three launches all failed at the same point.'
    // These two have nothing to add to the plain statement of what failed.
    case 'window-create-failed':
    case 'unknown':
      return whatFailed(request)
  }
}
