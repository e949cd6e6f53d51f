import type { Element, Root } from 'hast'
import type { Root as MarkdownRoot, Text } from 'mdast'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize, { defaultSchema, type Options as Schema } from 'rehype-sanitize'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'
import { SKIP, visit } from 'unist-util-visit'
import { BRAND } from '../../../../shared/brand.ts'
import { boundedEmphasis } from './bounded-emphasis.ts'
import { hardenTree } from './harden.ts'
import { keepItemNumbers } from './item-numbers.ts'
import { defaultOriginFor, normalizeLinkUrl } from './safe-urls.ts'
import { showAsTyped } from './show-as-typed.ts'
import { escapeBarsInCode } from './table-bars.ts'
import type { TagRegistry } from './tag-registry.ts'
import { HTML_TAGS, tagsAsText } from './tags-as-text.ts'
import { textContent } from './tree.ts'

const parser = unified()
  .use(remarkParse)
  .use(boundedEmphasis)
  .use(remarkGfm, { singleTilde: false })
  .use(normalizeLinks)
  .use(keepItemNumbers)
const rawHtml = unified().use(rehypeRaw)

/** The parser's time grows with the square of this depth: ten kilobytes of list markers took it half a minute. */
const DEEPLY_NESTED_LINE = /^(?:[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])[ \t])){100}/m

interface BlockParserOptions {
  cwd?: string
  /** The text is a person's own. */
  isTyped?: boolean
}

/** Returns the function that turns the text of one block into an HTML tree that is safe to draw. It never fails. */
export function blockParser(
  registry: TagRegistry,
  { cwd, isTyped = false }: BlockParserOptions = {},
): (content: string) => Root {
  const converter = isTyped
    ? parser()
        .use(tagsAsText, registry.allowedTags, { comments: true })
        .use(showAsTyped)
        .use(remarkRehype, { allowDangerousHtml: true, handlers: { text: keepSpaces } })
    : parser()
        .use(tagsAsText, [...HTML_TAGS, ...registry.allowedTags])
        .use(remarkRehype, { allowDangerousHtml: true })
  const sanitize = rehypeSanitize(buildSanitizeSchema(registry))
  const base = defaultOriginFor(cwd)

  return content => {
    if (DEEPLY_NESTED_LINE.test(content)) return asSource(content)
    try {
      let tree = converter.parse(content)
      const source = escapeBarsInCode(content, tree)
      if (source !== content) tree = converter.parse(source)
      const converted = converter.runSync(tree, source)
      // Parsing the tree again as HTML costs as much as all the rest, and most blocks hold none.
      const root = sanitize(content.includes('<') ? rawHtml.runSync(converted) : converted)
      hardenTree(root, base)
      flattenLiteralTags(root, registry.literalTagNames)
      return root
    } catch {
      return asSource(content) // Only nesting deeper than any honest text's gets here.
    }
  }
}

function asSource(value: string): Root {
  const code: Element = {
    type: 'element',
    tagName: 'code',
    properties: {},
    children: [{ type: 'text', value }],
  }
  return { type: 'root', children: [{ type: 'element', tagName: 'pre', properties: {}, children: [code] }] }
}

/** By default the lines of a text lose their indentation. */
const keepSpaces = (_: unknown, { value }: Text): Text => ({ type: 'text', value })

function normalizeLinks() {
  return (tree: MarkdownRoot) =>
    visit(tree, node => {
      if (node.type === 'link' || node.type === 'definition') node.url = normalizeLinkUrl(node.url)
    })
}

function buildSanitizeSchema({ allowedTags, perTagAllowedAttributes }: TagRegistry): Schema {
  const { tagNames, attributes, protocols } = defaultSchema
  return {
    ...defaultSchema,
    tagNames: [...(tagNames ?? []), ...allowedTags],
    attributes: {
      ...attributes,
      code: [...(attributes?.code ?? []), 'metastring'],
      ...perTagAllowedAttributes,
    },
    protocols: {
      ...protocols,
      href: [...(protocols?.href ?? []), BRAND.urlScheme, 'tel'],
      src: [...(protocols?.src ?? []), 'data', BRAND.appScheme],
    },
  }
}

function flattenLiteralTags(root: Root, literalTags: readonly string[]): void {
  visit(root, 'element', element => {
    if (!literalTags.includes(element.tagName)) return undefined
    const value = textContent(element)
    element.children = value ? [{ type: 'text', value }] : []
    return SKIP
  })
}
