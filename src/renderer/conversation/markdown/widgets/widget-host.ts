import { createContext, use } from 'react'

/** What a widget knows of the turn that it stands in. */
export interface WidgetHost {
  isLastTurn: boolean
  /** Without it, file cards and file chips are not interactive. */
  onOpenFile?: (path: string) => void
}

export const WidgetHostProvider = createContext<WidgetHost>({ isLastTurn: false })
export const useWidgetHost = (): WidgetHost => use(WidgetHostProvider)
