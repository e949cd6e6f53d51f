import PptxGenJS from 'pptxgenjs'
import type { PowerPointSpec, SlideLayout, SlideSpec } from '../../spec/office-spec.ts'
import { authorOf } from '../house-style.ts'
import { BODY_FACE, DRAW_LAYOUT, TITLE_FACE } from './slide-layouts.ts'

export async function generatePptx(spec: PowerPointSpec): Promise<Uint8Array> {
  const deck = new PptxGenJS()
  deck.layout = 'LAYOUT_WIDE'
  deck.author = authorOf(spec)
  deck.company = 'Orvo'
  deck.subject = spec.subject ?? ''
  deck.title = spec.title ?? spec.slides[0].title
  deck.theme = { headFontFace: TITLE_FACE, bodyFontFace: BODY_FACE }
  for (const [index, content] of spec.slides.entries()) {
    const slide = deck.addSlide()
    DRAW_LAYOUT[layoutOf(content, index)](slide, content, index + 1)
    if (content.speakerNotes) slide.addNotes(content.speakerNotes)
  }
  // In spite of its name this answers bytes. `write` does too, but ignores the wish for compression.
  const bytes = await deck.stream({ compression: true })
  if (!(bytes instanceof Uint8Array))
    throw new Error('PowerPoint generation produced an unexpected output type.')
  return bytes
}

function layoutOf({ layout, body, bullets }: SlideSpec, index: number): SlideLayout {
  return layout ?? (index === 0 && !body && !bullets?.length ? 'title' : 'content')
}
