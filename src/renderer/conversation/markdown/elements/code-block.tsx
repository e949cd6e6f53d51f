/*
 * Draws a code block under a bar with its language and a copy button. Language and text are read
 * from the `pre` tree; the text is then split into lines, each drawn from its coloured tokens, or
 * plainly while there are none. Lines and tokens are matched by index, so both must come from the
 * same string.
 */
import type { Element } from 'hast'
import { Check, Copy } from 'lucide-react'
import { type CSSProperties, memo, use } from 'react'
import { useCopy } from '../../../foundation/clipboard.ts'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { ScrollBox } from '../../../foundation/kit/sections/scroll-box.tsx'
import { StreamingBlockContext } from '../block.tsx'
import { attributesOf, textContent } from '../pipeline/tree.ts'
import type { ElementProps } from '../render-node.ts'
import type { Token } from './highlight.ts'
import { useHighlighting } from './use-highlighting.ts'

export function MarkdownPre({ node }: ElementProps) {
  const code = node.children.find(child => child.type === 'element')
  return code ? <CodeBlock language={languageOf(code)} text={textContent(code)} /> : null
}

/**
 * `language-ts` gives `ts`. A missing class and a bare `language-` both end as `text`, since `||`
 * also replaces an empty match.
 */
const languageOf = (code: Element): string =>
  /(?:^| )language-(\S*)/.exec(attributesOf(code).className ?? '')?.[1] || 'text'

const CodeBlock = memo(function CodeBlock({ language, text }: { language: string; text: string }) {
  const isArriving = use(StreamingBlockContext)
  const [copied, copy] = useCopy()
  // Takes off one final line break, so `a\n` is one line and not two. The copy button still gets
  // the full text.
  const shown = text.replace(/\n$/, '')
  // No colours while the block is arriving, or the whole text would be highlighted again with each
  // new piece.
  const tokens = useHighlighting(language, shown, !isArriving)
  const lines = shown.split('\n')

  return (
    <div
      dir="ltr"
      data-language={language}
      data-markdown-text-block
      className="rounded-md bg-muted text-foreground not-italic"
    >
      <div className="flex select-none items-center justify-between gap-2 pt-1 pr-1 pl-3 text-muted-foreground text-xs">
        <span className="truncate">{language}</span>
        <Button
          variant="ghost"
          size="xs"
          aria-label={copied ? 'Copied' : `Copy ${language} block`}
          onClick={() => copy(text)}
        >
          {copied ? <Check /> : <Copy />}
          {copied ? 'Copied' : 'Copy'}
        </Button>
      </div>
      <ScrollBox>
        <pre style={{ '--digits': String(lines.length).length } as CSSProperties}>
          {lines.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a line is known by its number.
            <CodeLine key={index} number={index + 1} text={line} tokens={tokens?.[index]} />
          ))}
        </pre>
      </ScrollBox>
    </div>
  )
})

/**
 * Memoized, so while plain code grows, the lines whose text stays the same are not drawn again.
 */
const CodeLine = memo(function CodeLine({
  number,
  text,
  tokens,
}: {
  number: number
  text: string
  tokens?: Token[]
}) {
  return (
    <div>
      <span aria-hidden data-line-number={number} />
      {tokens?.length ? tokens.map(drawToken) : text || '\n'}
    </div>
  )
})

const drawToken = ({ text, className }: Token, position: number) =>
  className ? (
    <span key={position} className={className}>
      {text}
    </span>
  ) : (
    text
  )
