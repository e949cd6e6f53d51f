import { type MouseEvent, use } from 'react'
import { prefersReducedMotion } from '../../../foundation/reduced-motion.ts'
import { type MarkdownHost, MarkdownHostContext } from '../markdown-host.ts'
import { INCOMPLETE_LINK_HREF } from '../pipeline/source/repair.ts'
import { attributesOf, CLOBBER_PREFIX } from '../pipeline/tree.ts'
import type { ElementProps } from '../render-node.ts'
import { type LinkTarget, normalizeFilePath, resolveLinkTarget } from './link-target.ts'

export function MarkdownLink({ node, children }: ElementProps) {
  const host = use(MarkdownHostContext)
  // The id is what a footnote's way back scrolls to.
  const { href, name, id = name } = attributesOf(node)
  if (href === INCOMPLETE_LINK_HREF) {
    // biome-ignore lint/a11y/useValidAnchor: its address is still on the way.
    return <a data-incomplete>{children}</a>
  }
  const target = resolveLinkTarget(href)

  function onClick(event: MouseEvent<HTMLAnchorElement>): void {
    const anchor = event.currentTarget
    const action = hostActionFor(target, host)
    // The window guard judges only addresses outside the interface. One inside would replace the page or its route.
    if (action || target.kind === 'file' || anchor.host === location.host) event.preventDefault()
    if (href?.startsWith('#')) scrollToFragment(anchor, href.slice(1))
    action?.()
  }

  return (
    <a id={id} href={href} rel="noopener noreferrer" data-link={target.kind} onClick={onClick}>
      {children}
    </a>
  )
}

function hostActionFor(target: LinkTarget, { onOpenUrl, onOpenFile, onNavigate }: MarkdownHost) {
  if (target.kind === 'url' && onOpenUrl) return () => onOpenUrl(target.url)
  if (target.kind === 'file' && onOpenFile) return () => onOpenFile(normalizeFilePath(target.path))
  if (target.kind === 'app' && onNavigate) return () => onNavigate(target.path)
  return undefined
}

/** Within the link's own message, since every message numbers its footnotes from 1. */
function scrollToFragment(anchor: Element, fragment: string): void {
  const candidates = anchor.closest('[data-slot=markdown]')?.querySelectorAll('[id]') ?? []
  const destination = [...candidates].find(({ id }) => id === fragment || id === CLOBBER_PREFIX + fragment)
  destination?.scrollIntoView({ block: 'nearest', behavior: prefersReducedMotion() ? 'instant' : 'smooth' })
}
