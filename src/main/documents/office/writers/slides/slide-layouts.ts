/** Positions are in inches from the top left corner of a slide of 13.333 by 7.5, font sizes in points. */

import type PptxGenJS from 'pptxgenjs'
import { sumOf } from '../../spec/field-rules.ts'
import { BULLET_LINE_LETTERS, estimateLines, LETTERS_PER_WIDE } from '../../spec/line-estimate.ts'
import type { SlideSpec } from '../../spec/office-spec.ts'
import { isRightToLeft } from '../right-to-left.ts'

type Slide = PptxGenJS.Slide
type TextLook = PptxGenJS.TextPropsOptions
/**
 * Width, height and font size are required here because fittingFontSize calculates with all three.
 */
type TextBox = Omit<TextLook, 'w' | 'h'> & { w: number; h: number; fontSize: number }

export const TITLE_FACE = 'Aptos Display'
export const BODY_FACE = 'Aptos'
const COLORS = { ink: '182232', muted: '5F6B7A', accent: '2563A6', white: 'FFFFFF', rule: 'D8E0E9' }
const POINTS_PER_INCH = 72
/**
 * The bullets must end above this line, and the accent bar of the footer sits on it.
 */
const FOOTER_TOP = 7.02
const BULLET_GAP = 0.08
const MIN_FONT_SIZE = 10

/** By which the text box of a slide's title is found in the finished deck. */
export const TITLE_NAME = 'Title'
/**
 * Spread into the title box of every layout. `satisfies` checks it against the library's type and
 * still keeps 'middle' from widening to a plain string.
 */
const TITLE = {
  objectName: TITLE_NAME,
  fontFace: TITLE_FACE,
  bold: true,
  valign: 'middle',
} satisfies TextLook

/**
 * generatePptx calls whichever it picks with slide, content and slide number. Only the content
 * layout takes the number.
 */
export const DRAW_LAYOUT = { title: addTitleSlide, section: addSectionSlide, content: addContentSlide }

function addTitleSlide(slide: Slide, { title, subtitle }: SlideSpec): void {
  slide.background = { color: COLORS.white }
  addAccentBar(slide, box(0.78, 1.82, 0.1, 2.45))
  addText(slide, title, { ...box(1.18, 1.85, 10.9, 1.65), ...TITLE, fontSize: 50 })
  addText(slide, subtitle, { ...box(1.2, 3.62, 10.7, 0.72), fontSize: 24, color: COLORS.muted })
}

function addSectionSlide(slide: Slide, { title, subtitle, body }: SlideSpec): void {
  // Replaces the dark ink that addText sets by default, which works because addText spreads the
  // given look after its defaults.
  const color = COLORS.white
  slide.background = { color: COLORS.accent }
  slide.addShape('line', { ...box(0.82, 1.62, 1.25, 0), line: { color, width: 2, transparency: 10 } })
  addText(slide, title, { ...box(0.82, 2.03, 11.2, 1.55), ...TITLE, fontSize: 44, color })
  addText(slide, subtitle || body, { ...box(0.84, 3.78, 10.7, 0.9), fontSize: 22, color, transparency: 8 })
}

function addContentSlide(
  slide: Slide,
  { title, subtitle, body, bullets = [] }: SlideSpec,
  number: number,
): void {
  slide.background = { color: COLORS.white }
  addText(slide, title, { ...box(0.78, 0.52, 11.75, 0.82), ...TITLE, fontSize: 35 })
  slide.addShape('line', { ...box(0.8, 1.46, 11.74, 0), line: { color: COLORS.rule, width: 1 } })
  addText(slide, subtitle, {
    ...box(0.82, 1.67, 11.2, 0.45),
    fontSize: 18,
    bold: true,
    color: COLORS.accent,
    valign: 'middle',
  })

  // Without a subtitle the content moves up into the place kept for one.
  const top = subtitle ? 2.28 : 1.82
  // addBody draws while the argument is worked out, and its height decides where the bullets
  // begin. A body 0.55 high at 1.82 puts them at 1.82 + 0.55 + 0.26 = 2.63.
  addBullets(slide, bullets, body ? top + addBody(slide, body, top) + 0.26 : top)

  addAccentBar(slide, box(0.8, FOOTER_TOP, 0.34, 0.04))
  addText(slide, String(number), {
    ...box(11.95, 6.87, 0.55, 0.24),
    fontSize: 10,
    color: COLORS.muted,
    align: 'right',
    fit: 'none',
  })
}

/** Returns the height that it took. */
function addBody(slide: Slide, body: string, top: number): number {
  // Longer bodies start smaller, and the letters assumed per line grow to match: 91 at 20 points,
  // 101 at 18, 113 at 16.
  const fontSize = body.length > 900 ? 16 : body.length > 500 ? 18 : 20
  const lines = estimateLines(body, Math.floor(1820 / fontSize), LETTERS_PER_WIDE)
  // Two lines at 20 points give 2 * 20 * 1.28 / 72 + 0.14, about 0.85 inches. Seven lines would
  // pass 2.6, so the box stops there to leave room for bullets, and addText picks a smaller size
  // for the text.
  const height = Math.min(2.6, Math.max(0.55, textHeight(lines, fontSize, 1.28) + 0.14))
  addText(slide, body, {
    ...box(0.82, top, 11, height),
    fontSize,
    lineSpacingMultiple: 1.08,
  })
  return height
}

function addBullets(slide: Slide, bullets: readonly string[], top: number): void {
  // Measured at the larger size first, with a gap after each bullet, to see whether the stack
  // would reach the footer.
  const usualHeight = sumOf(bullets, bullet => bulletHeight(bullet, 19) + BULLET_GAP)
  // One size for all bullets of a slide, so that they look alike. The smaller size is not measured
  // again.
  const fontSize = bullets.join('').length > 850 || top + usualHeight > FOOTER_TOP ? 16 : 19
  let y = top
  for (const bullet of bullets) {
    const height = bulletHeight(bullet, fontSize)
    addText(slide, bullet, {
      ...box(0.95, y, 10.8, height),
      fontSize,
      bullet: { indent: 20 },
      valign: 'middle',
      lineSpacingMultiple: 1.06,
    })
    y += height + BULLET_GAP
  }
}

/** Where Aptos is missing, a wider font takes its place: a box without room for that one would shrink its text. */
function bulletHeight(bullet: string, fontSize: number): number {
  // BULLET_LINE_LETTERS holds for 19 points. A smaller font gets proportionally more letters on a
  // line, at 16 points 19/16 as many.
  const lines = estimateLines(bullet, Math.floor((BULLET_LINE_LETTERS * 19) / fontSize))
  // One line at 19 points comes to about 0.422 inches. At 16 points it would be 0.371, so the
  // minimum of 0.42 applies.
  return Math.max(0.42, textHeight(lines, fontSize, 1.22) + 0.1)
}

const textHeight = (lines: number, fontSize: number, lineHeight: number): number =>
  (lines * fontSize * lineHeight) / POINTS_PER_INCH

/** No text, no box. */
function addText(slide: Slide, text: string | undefined, look: TextBox): void {
  if (!text) return
  // The library makes no paragraphs of a text that ends in a line feed.
  slide.addText(text.trimEnd(), {
    fontFace: BODY_FACE,
    color: COLORS.ink,
    valign: 'top',
    // By default titles are centred.
    align: 'left',
    margin: 0,
    fit: 'shrink',
    ...(isRightToLeft(text) && { rtlMode: true, align: 'right' }),
    ...look,
    fontSize: fittingFontSize(text.trimEnd(), look),
  })
}

/** "Shrink on overflow" takes effect only once somebody edits the text, so the size that fits is written. */
function fittingFontSize(text: string, { w, h, fontSize, bold }: TextBox): number {
  // The assumed average width of a character, as a share of the font size.
  const characterWidth = bold ? 0.6 : 0.44
  // A content title has 0.82 inches of height, or 59.04 points. At 35 points one line takes 42 and
  // fits, two take 84 and do not.
  const fits = (size: number) => {
    const charactersPerLine = Math.floor((w * POINTS_PER_INCH) / (size * characterWidth))
    // Undefined acts like an argument left out, as bulletHeight does it.
    const lines = estimateLines(text, charactersPerLine, bold ? undefined : LETTERS_PER_WIDE)
    return lines * size * 1.2 <= h * POINTS_PER_INCH
  }
  let size = fontSize
  // Goes down point by point and stops at MIN_FONT_SIZE even if the text still does not fit. A
  // text that starts at that size, like the slide number, keeps it.
  while (size > MIN_FONT_SIZE && !fits(size)) size--
  return size
}

function addAccentBar(slide: Slide, place: ReturnType<typeof box>): void {
  slide.addShape('rect', {
    ...place,
    fill: { color: COLORS.accent },
    line: { color: COLORS.accent, transparency: 100 },
  })
}

const box = (x: number, y: number, w: number, h: number) => ({ x, y, w, h })
