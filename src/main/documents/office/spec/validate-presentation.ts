import { invalid } from '../office-error.ts'
import {
  type Fields,
  list,
  optionalChoice,
  optionalText,
  record,
  requiredText,
  sumOf,
} from './field-rules.ts'
import { BULLET_LINE_LETTERS, estimateLines, LETTERS_PER_WIDE, textWidth } from './line-estimate.ts'
import { SLIDE_LAYOUTS } from './office-spec.ts'

/** More would leave the slide: the writer stacks its boxes, and at most makes the bullets smaller. */
const MAX_CONTENT_LINES = 16

/** Returns the number of characters on the slides and in the title. */
export function checkPresentation(spec: Fields): number {
  const title = optionalText(spec.title, 'PowerPoint title', 500)
  optionalText(spec.author, 'PowerPoint author', 200)
  optionalText(spec.subject, 'PowerPoint subject', 500)
  optionalText(spec.fileName, 'PowerPoint file name', 200)
  const slides = list(spec.slides, 1, 100, 'PowerPoint presentations must contain between 1 and 100 slides.')
  const tooDense: string[] = []
  const characters = sumOf(slides, slide => checkSlide(slide, tooDense))
  // All at once, since the agent writes the whole deck again after each refusal.
  if (tooDense.length > 0)
    invalid(
      `PowerPoint slide content is too dense on ${tooDense.join(', ')}. Split it across additional slides.`,
    )
  return title.length + characters
}

/** Adds the title of a slide with too much content to `tooDense`. */
function checkSlide(value: unknown, tooDense: string[]): number {
  const slide = record(value, 'Every PowerPoint slide must be an object.')
  const layout =
    optionalChoice(
      slide.layout,
      SLIDE_LAYOUTS,
      'PowerPoint slide layout must be title, content, or section.',
    ) ?? 'content'
  const title = requiredText(slide.title, 'PowerPoint slide title', 300)
  const subtitle = optionalText(slide.subtitle, 'PowerPoint slide subtitle', 1000)
  const body = optionalText(slide.body, 'PowerPoint slide body', 5000)
  optionalText(slide.speakerNotes, 'PowerPoint speaker notes', 10_000)
  const bullets = slide.bullets === undefined ? [] : checkBullets(slide.bullets)

  const titleLimit = layout === 'content' ? 120 : 100
  if (title.length > titleLimit)
    invalid(`PowerPoint ${layout} slide titles must stay under ${titleLimit} characters.`)
  if (layout === 'title' && subtitle.length > 240)
    invalid('PowerPoint title slide subtitles must stay under 240 characters.')
  if (layout === 'section' && subtitle.length + body.length > 300)
    invalid('PowerPoint section slides must keep supporting copy under 300 characters.')
  if (layout === 'content' && estimatedContentLines(body, bullets) > MAX_CONTENT_LINES)
    tooDense.push(`"${title}"`)
  return sumOf([title, subtitle, body, ...bullets], text => text.length)
}

function checkBullets(value: unknown): string[] {
  const bullets = list(value, 0, 20, 'PowerPoint slides support up to 20 bullets.')
  return Array.from(bullets, bullet => requiredText(bullet, 'PowerPoint bullet', 1000))
}

/** A bullet counts one line more, for the gap after it. */
function estimatedContentLines(body: string, bullets: readonly string[]): number {
  return (
    (body ? estimateLines(body, 90, LETTERS_PER_WIDE) : 0) +
    sumOf(bullets, bullet => Math.ceil(textWidth(bullet) / BULLET_LINE_LETTERS) + 1)
  )
}
