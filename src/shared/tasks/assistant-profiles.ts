import type { AssistantProfileId } from './tasks.ts'

export interface AssistantProfile {
  id: Exclude<AssistantProfileId, 'general'>
  label: string
  description: string
  /** Put into an empty composer; the person's own words follow. */
  starterPrompt: string
  /** Joins the base instructions of the task. */
  instructions: string
}

/** What a new task may be tuned for. The general profile adds nothing and has no row. */
export const ASSISTANT_PROFILES: readonly [AssistantProfile, ...AssistantProfile[]] = [
  {
    id: 'research',
    label: 'Research',
    description: 'Find and cite reliable answers',
    starterPrompt: 'Research this and give me a concise, cited answer: ',
    instructions:
      'Work from sources first, prefer primary evidence, and cite every claim that matters. Keep evidence apart from your own inference. Stay concise unless the person asks for depth.',
  },
  {
    id: 'inbox',
    label: 'Inbox',
    description: 'Triage connected work',
    starterPrompt: 'Help me triage what needs attention in my connected apps: ',
    instructions:
      'Act as a calm assistant who triages work: use the connected apps when they are relevant and rank what needs attention. Draft before you send or change anything. Never claim that an app is connected when it is not.',
  },
  {
    id: 'build',
    label: 'Build',
    description: 'Create files and code',
    starterPrompt: 'Create or improve this in the folder I choose: ',
    instructions:
      'Inspect the current state before you change it, and make the smallest coherent change. Verify it in proportion to the risk. Report the concrete files or artifacts that you made.',
  },
]

export const assistantProfile = (id: string): AssistantProfile | null =>
  ASSISTANT_PROFILES.find(profile => profile.id === id) ?? null
