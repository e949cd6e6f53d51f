import { Check } from 'lucide-react'
import { createElement } from 'react'
import type { ElementProps, ElementTable } from '../render-node.ts'
import { MarkdownPre } from './code-block.tsx'
import { MarkdownImage } from './markdown-image.tsx'
import { MarkdownLink } from './markdown-link.tsx'
import { MarkdownTable } from './markdown-table.tsx'

/** A plain element with a marker that says what it is. Its look is in markdown.css. */
const marked =
  (tag: string, marker: string) =>
  ({ node: _, ...properties }: ElementProps) =>
    createElement(tag, { ...properties, 'data-markdown': marker })

function MarkdownCheckbox({ type, checked }: ElementProps) {
  if (type !== 'checkbox') return null
  const isChecked = checked === true || checked === 'checked'
  return (
    <span data-slot="checkbox">
      <input type="checkbox" disabled checked={isChecked} aria-label={isChecked ? 'Done' : 'Not done'} />
      {isChecked && <Check />}
    </span>
  )
}

export const DEFAULT_COMPONENTS: ElementTable = {
  // Not a "p", which cannot hold the cards that a message may put into its running text.
  p: marked('div', 'paragraph'),
  a: MarkdownLink,
  pre: MarkdownPre,
  input: MarkdownCheckbox,
  img: MarkdownImage,
  table: MarkdownTable,
  strong: marked('span', 'strong'),
  ol: marked('ol', 'ordered-list'),
  ul: marked('ul', 'unordered-list'),
  li: marked('li', 'list-item'),
  hr: marked('hr', 'horizontal-rule'),
  h1: marked('h1', 'heading-1'),
  h2: marked('h2', 'heading-2'),
  h3: marked('h3', 'heading-3'),
  h4: marked('h4', 'heading-4'),
  h5: marked('h5', 'heading-5'),
  h6: marked('h6', 'heading-6'),
  blockquote: marked('blockquote', 'blockquote'),
  sup: marked('sup', 'superscript'),
  sub: marked('sub', 'subscript'),
}
