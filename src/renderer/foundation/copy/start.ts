import { BRAND } from '../../../shared/brand.ts'

export const onboarding = {
  welcome: {
    title: `Welcome to ${BRAND.name}`,
    body: 'Choose a starting point. You can change it for every task.',
  },
  assistants: {
    body: 'Your tasks and files stay on this Mac. Your messages, and the files a task needs, go to your model provider.',
    error: 'Onboarding could not be finished. Your choices are saved — try again.',
    pending: 'Setting things up…',
    continueAnyway: 'Continue anyway',
  },
} as const

export const home = {
  headline: `Give ${BRAND.shortName} an outcome`,
  subhead: `Describe the result. ${BRAND.shortName} coordinates the work and brings back something finished.`,
  placeholder: 'Describe what you want done…',
  startingPointLabel: 'Starting point',
  folder: 'Folder',
  chooseFolder: `Choose a folder ${BRAND.shortName} can work in`,
  submitErrorTitle: 'That task could not be started.',
  needsFolder: `To work on your files, ${BRAND.shortName} needs a folder. A task cannot get one later.`,
  workspaceError: 'That folder could not be opened.',
  attachError: 'Those files could not be attached.',
  needsKey: 'Add your Anthropic API key to start.',
  needsKeyAction: 'Open Connections',
} as const
