/**
 * Matches the paths that end the way the glob says. Only "**" crosses folders, and it may stand for none. A "./" in front
 * says nothing.
 */
export const globToRegExp = (glob: string): RegExp => new RegExp(`${sourceOf(glob.replace(/^\.\//, ''))}$`)

const sourceOf = (glob: string): string =>
  glob.replace(
    /\{([^{}]*,[^{}]*)\}|\/\*\*\/|\*\*|[*?.+^${}()|[\]\\]/g,
    (part: string, choices: string | undefined) =>
      choices === undefined
        ? (WILDCARDS[part] ?? `\\${part}`)
        : `(?:${choices.split(',').map(sourceOf).join('|')})`,
  )

const WILDCARDS: Record<string, string> = {
  '/**/': '/(?:[^]*/)?',
  '**': '[^]*',
  '*': '[^/]*',
  '?': '[^/]',
}
