/** Font sizes are in half-points, distances in twentieths of a point, and line heights in 240ths of a line. */

import {
  AlignmentType,
  type ILevelsOptions,
  type INumberingOptions,
  type IStylesOptions,
  LevelFormat,
  LineRuleType,
} from 'docx'
import { ACCENT_COLOR, BODY_COLOR, MUTED_COLOR } from '../house-style.ts'

const LATIN_FONT = 'Arial'
const EAST_ASIAN_FONT = 'Hiragino Kaku Gothic ProN'
/**
 * Word picks a slot by the script of each character: Latin letters and complex scripts such as
 * Arabic get Arial, while Chinese, Japanese and Korean get the East Asian font.
 */
const SCRIPT_FONTS = { ascii: LATIN_FONT, hAnsi: LATIN_FONT, eastAsia: EAST_ASIAN_FONT, cs: LATIN_FONT }

const PAGE_WIDTH_DXA = 12_240
const PAGE_HEIGHT_DXA = 15_840
const PAGE_MARGIN_DXA = 1440

export const LETTER_PAGE = {
  size: { width: PAGE_WIDTH_DXA, height: PAGE_HEIGHT_DXA },
  margin: { top: PAGE_MARGIN_DXA, right: PAGE_MARGIN_DXA, bottom: PAGE_MARGIN_DXA, left: PAGE_MARGIN_DXA },
}
/**
 * 12,240 less twice 1,440 is 9,360, or 6.5 inches. Tables take this as their full width, so a new
 * margin resizes their columns too.
 */
export const TEXT_WIDTH_DXA = PAGE_WIDTH_DXA - 2 * PAGE_MARGIN_DXA

export const TITLE_RUN = { bold: true, color: BODY_COLOR, size: 52 }
export const SUBTITLE_RUN = { color: MUTED_COLOR, size: 24 }
export const SUBTITLE_STYLE = 'OrvoSubtitle'

/**
 * keepNext holds a heading on the page of the paragraph after it, and keepLines stops its own
 * lines from parting at a page break.
 */
const heading = (size: number, color: string, before: number, after: number) => ({
  run: { font: SCRIPT_FONTS, size, bold: true, color },
  paragraph: { spacing: { before, after }, keepNext: true, keepLines: true },
})

/**
 * The body size of 21, or 10.5 points, is repeated as the usual size in the table layout, which
 * leaves it unset on the cells: change both together. A line of 276 / 240 is 1.15 lines.
 */
export const STYLES: IStylesOptions = {
  default: {
    document: {
      run: { font: SCRIPT_FONTS, size: 21, color: BODY_COLOR },
      paragraph: { spacing: { after: 160, line: 276, lineRule: LineRuleType.AUTO } },
    },
    title: {
      run: { font: SCRIPT_FONTS, ...TITLE_RUN },
      paragraph: { spacing: { before: 0, after: 120 }, keepNext: true },
    },
    heading1: heading(32, ACCENT_COLOR, 320, 120),
    heading2: heading(26, BODY_COLOR, 240, 100),
    heading3: heading(22, BODY_COLOR, 180, 80),
  },
  paragraphStyles: [
    {
      id: SUBTITLE_STYLE,
      name: 'Orvo Subtitle',
      basedOn: 'Normal',
      next: 'Normal',
      quickFormat: true,
      run: SUBTITLE_RUN,
      paragraph: { spacing: { before: 0, after: 300 }, keepNext: true },
    },
  ],
}

export const LIST_NUMBERING = { bullets: 'orvo-bullets', numbered: 'orvo-numbered' }

/**
 * The text starts at 720 and its marker hangs 360 back from there. In a numbered list %1 becomes
 * the item's number, so the third item shows "3.".
 */
const listLevel = (format: ILevelsOptions['format'], text: string, run?: object): ILevelsOptions => ({
  level: 0,
  format,
  text,
  alignment: AlignmentType.LEFT,
  style: { run, paragraph: { indent: { left: 720, hanging: 360 }, spacing: { after: 100 } } },
})

export const NUMBERING: INumberingOptions = {
  config: [
    {
      reference: LIST_NUMBERING.bullets,
      levels: [listLevel(LevelFormat.BULLET, '•', { font: SCRIPT_FONTS, color: ACCENT_COLOR })],
    },
    { reference: LIST_NUMBERING.numbered, levels: [listLevel(LevelFormat.DECIMAL, '%1.')] },
  ],
}
