import { createContext } from 'react'

/** What the links of every Markdown view inside it do in place of being followed. */
export interface MarkdownHost {
  onOpenUrl?: (url: string) => void
  onOpenFile?: (path: string) => void
  onNavigate?: (path: string) => void
}

export const MarkdownHostContext = createContext<MarkdownHost>({})
