import { ImageIcon, ImageOff } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { attributesOf } from '../pipeline/tree.ts'
import type { ElementProps } from '../render-node.ts'

/** Two slashes of either kind begin a host name, too. */
const REMOTE = /^(?:https?:|[/\\]{2})/i

/** Loading a remote image tells its host what the address holds, so that waits until the person asks for it. */
export function MarkdownImage({ node }: ElementProps) {
  const { src = '', alt = '' } = attributesOf(node)
  const [askedFor, setAskedFor] = useState<string>()
  const [failed, setFailed] = useState<string>()

  if (!src) return <span />
  if (REMOTE.test(src) && askedFor !== src) {
    return (
      <Button
        variant="outline"
        size="xs"
        title={src}
        className="max-w-full align-middle"
        onClick={() => setAskedFor(src)}
      >
        <ImageIcon />
        <span className="truncate">Load remote image{alt && `: ${alt}`}</span>
      </Button>
    )
  }
  if (failed === src) {
    return (
      <span className="inline-flex max-w-full items-center gap-1.5 align-middle text-muted-foreground text-ui">
        <ImageOff className="size-3.5" />
        {alt && <span className="truncate">{alt}</span>}
        <span title={src} className="truncate font-mono text-xs">
          {src}
        </span>
      </span>
    )
  }
  return (
    <img src={src} alt={alt} className="inline h-auto max-w-full rounded-md" onError={() => setFailed(src)} />
  )
}
