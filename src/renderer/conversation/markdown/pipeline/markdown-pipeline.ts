import type { Root } from 'hast'
import { blockParser } from './block-parser.ts'
import { resolveDir } from './direction.ts'
import { normalizeLiteralTags } from './source/custom-tags.ts'
import { insideUnclosedFence } from './source/fences.ts'
import { repairPartialTokens } from './source/repair.ts'
import { splitIntoBlocks } from './source/split-blocks.ts'
import { EMPTY_TAG_REGISTRY, type TagRegistry } from './tag-registry.ts'

/** A streaming text is still growing; a typed one is a person's own, and shows what they wrote. */
export type MarkdownMode = 'static' | 'streaming' | 'typed'

export interface MarkdownBlock {
  readonly content: string
  readonly index: number
  readonly root: Root
  /** The last block of a stream, if it ends in an open fence or is a table. */
  readonly isIncomplete: boolean
  readonly dir: 'ltr' | 'rtl'
}

export interface PipelineOptions {
  registry?: TagRegistry
  mode?: MarkdownMode
  cwd?: string
}

type Trees = Map<string, Root>

const LRU_MAX = 100
const TABLE_DELIMITER_ROW = /^\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?$/

/**
 * An answer streams in one view and is shown in another once it is final. That view finds the trees here; else the
 * whole answer would be parsed again just as the person starts to read it.
 */
const lastStreamed = new WeakMap<TagRegistry, Trees>()

/** Turns a message into parsed blocks. While the message grows, only the blocks whose text is new are parsed. */
class MarkdownPipeline {
  readonly #registry: TagRegistry
  readonly #isStreaming: boolean
  readonly #isTyped: boolean
  readonly #parse: (content: string) => Root
  /** Least recently used first. */
  readonly #cache: Trees = new Map()
  /** A text of more blocks than the cache holds would push each of them out just before it is needed again. */
  #lastPass: Trees = new Map()

  constructor({ registry = EMPTY_TAG_REGISTRY, mode = 'static', cwd }: PipelineOptions) {
    this.#registry = registry
    this.#isStreaming = mode === 'streaming'
    this.#isTyped = mode === 'typed'
    this.#parse = blockParser(registry, { cwd, isTyped: this.#isTyped })
  }

  get cacheSize(): number {
    return this.#cache.size
  }

  render(source: string): MarkdownBlock[] {
    const normalized = normalizeLiteralTags(source, this.#registry, this.#isStreaming)
    const contents = splitIntoBlocks(normalized)
    const newest = this.#isStreaming ? contents.pop() : undefined
    if (newest !== undefined) contents.push(repairPartialTokens(newest))
    const blocks = contents.map((content, index) => ({
      content,
      index,
      root: this.parseBlock(content),
      isIncomplete:
        this.#isStreaming &&
        index === contents.length - 1 &&
        (insideUnclosedFence(content) || isPartialTable(content)),
      dir: resolveDir(content),
    }))
    this.#lastPass = new Map(blocks.map(({ content, root }) => [content, root]))
    if (this.#isStreaming) lastStreamed.set(this.#registry, this.#lastPass)
    return blocks
  }

  parseBlock(content: string): Root {
    const root =
      this.#cache.get(content) ??
      this.#lastPass.get(content) ??
      (this.#isTyped ? undefined : lastStreamed.get(this.#registry)?.get(content)) ??
      this.#parse(content)
    this.#cache.delete(content)
    this.#cache.set(content, root)
    const [oldest] = this.#cache.keys()
    if (this.#cache.size > LRU_MAX && oldest !== undefined) this.#cache.delete(oldest)
    return root
  }
}

export const createMarkdownPipeline = (options: PipelineOptions = {}) => new MarkdownPipeline(options)

const isPartialTable = (content: string): boolean =>
  content.split('\n').some(line => line.includes('|') && TABLE_DELIMITER_ROW.test(line.trim()))
