/** What documents and workbooks have in common. Slides have colours of their own, made for a screen. */
export const BODY_COLOR = '202A3A'
export const MUTED_COLOR = '5D6878'
export const ACCENT_COLOR = '2458A6'
export const LIGHT_ACCENT = 'EAF1FB'
export const BORDER_COLOR = 'CBD5E1'

export const authorOf = ({ author }: { author?: string }): string => author?.trim() || 'Orvo'
