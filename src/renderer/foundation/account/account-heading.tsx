/*
 * Draws the heading that the sign-in form and the signed-in view share, with the brand's account
 * title unless another is given.
 */
import type { ReactNode } from 'react'
import { BRAND } from '../../../shared/brand.ts'

export function AccountHeading({
  title = `${BRAND.name} account`,
  children,
}: {
  title?: string
  children: ReactNode
}) {
  return (
    <div className="min-w-0">
      <h2 className="font-medium">{title}</h2>
      <p className="wrap-anywhere mt-0.5 select-text text-muted-foreground text-ui">{children}</p>
    </div>
  )
}
