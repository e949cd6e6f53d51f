import { unzipSync, zipSync } from 'fflate'
import PptxGenJS from 'pptxgenjs'
import type { PowerPointSpec, SlideLayout, SlideSpec } from '../../spec/office-spec.ts'
import { authorOf } from '../house-style.ts'
import { BODY_FACE, DRAW_LAYOUT, TITLE_FACE, TITLE_NAME } from './slide-layouts.ts'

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
  const bytes = await deck.write({ outputType: 'uint8array' })
  if (!(bytes instanceof Uint8Array))
    throw new Error('PowerPoint generation produced an unexpected output type.')
  return repack(bytes)
}

/**
 * The library declares a slide master for every slide but writes only one, and adds entries for folders. Neither
 * belongs in a package, and PowerPoint may offer to repair one that names a part which is not there.
 *
 * It also calls every text US English, so that PowerPoint would underline all words of another language, and makes a
 * title a text like any other, so that outlines and screen readers would find none.
 */
function repack(bytes: Uint8Array): Uint8Array {
  const parts = unzipSync(bytes, { filter: ({ name }) => !name.endsWith('/') })
  const repaired = Object.entries(parts).map(([name, part]) => {
    const xml = new TextDecoder()
      .decode(part)
      .replace(/<Override PartName="\/([^"]+)"[^>]*>/g, (override, name) => (name in parts ? override : ''))
      .replace(/(<a:\w+) lang="en-US"/g, '$1')
      .replace(`name="${TITLE_NAME}"></p:cNvPr><p:cNvSpPr/><p:nvPr>`, '$&<p:ph type="title"/>')
    return [name, Buffer.from(xml)] as const
  })
  return zipSync(Object.fromEntries(repaired))
}

function layoutOf({ layout, body, bullets }: SlideSpec, index: number): SlideLayout {
  return layout ?? (index === 0 && !body && !bullets?.length ? 'title' : 'content')
}
