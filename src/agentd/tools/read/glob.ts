/** Matches the paths that end the way the glob says; only "**" crosses folders. */
export function globToRegExp(glob: string): RegExp {
  const source = glob.replace(/\*\*|[*?.+^${}()|[\]\\]/g, part => WILDCARDS[part] ?? `\\${part}`)
  return new RegExp(`${source}$`)
}

const WILDCARDS: Record<string, string> = { '**': '[^]*', '*': '[^/]*', '?': '[^/]' }
