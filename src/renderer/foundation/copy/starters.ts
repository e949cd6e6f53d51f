import {
  FileText,
  FolderOpen,
  MessageCircleQuestionMark,
  Presentation,
  Search,
  Table,
  UserPlus,
} from 'lucide-react'

/** Ways to begin a task. Each prompt ends with a space: the person's own words follow. */
export const STARTERS = [
  {
    label: 'Bring in a specialist to help with a task',
    prompt: 'Bring in a specialist to help with ',
    icon: UserPlus,
  },
  { label: 'Write a one-page memo from my notes', prompt: 'Write a one-page memo about ', icon: FileText },
  { label: 'Research a question and cite sources', prompt: 'Research and cite sources on ', icon: Search },
  { label: 'Turn this into a slide deck', prompt: 'Create a slide deck about ', icon: Presentation },
  {
    label: 'Summarize everything in a folder',
    prompt: 'Summarize everything in this folder: ',
    icon: FolderOpen,
  },
  { label: 'Make me a spreadsheet', prompt: 'Make me a spreadsheet of ', icon: Table },
  {
    label: 'Explain something in plain language',
    prompt: 'Explain in plain language: ',
    icon: MessageCircleQuestionMark,
  },
] as const
