import { type ReactNode, useInsertionEffect, useMemo } from 'react'
import type { Appearance } from '../../../shared/settings/settings.ts'
import { radianceToCssVar } from '../../../shared/settings/theme-radiance.ts'
import { useAppSettings } from '../settings/index.ts'
import { useMediaQuery } from '../use-media-query.ts'
import { accentToHex } from './accent.ts'
import { applyTheme } from './apply-theme.ts'
import { dotsToDataUri, textureFor } from './texture.ts'

/** Applies the person's theme before each paint, and draws the dotted backdrop under the interface. */
export function AppearanceProvider({ children }: { children: ReactNode }) {
  const { appearance } = useAppSettings().settings
  const scheme = resolveScheme(appearance.scheme, usePrefersDark())
  const accent = accentToHex(appearance.accent)
  const radiance = radianceToCssVar(appearance.radiance)
  const { step } = appearance.texture

  // This runs before the children's layout effects. One that measures would else compute all styles twice.
  useInsertionEffect(
    () => applyTheme(document.documentElement, { scheme, accent, radiance }),
    [scheme, accent, radiance],
  )
  const dots = useMemo(
    () => dotsToDataUri(textureFor(step), scheme === 'dark' ? '#fff' : '#000'),
    [step, scheme],
  )

  return (
    <>
      {/* The window shows itself at its first paint. The dots wait for the interface, or it would open bare. */}
      <div
        data-app-backdrop
        aria-hidden
        className="pointer-events-none fixed inset-0 has-[+:empty]:hidden"
        style={{ backgroundImage: dots }}
      />
      <div data-app-foreground className="relative isolate h-svh">
        {children}
      </div>
    </>
  )
}

function resolveScheme(scheme: Appearance['scheme'], prefersDark: boolean): 'light' | 'dark' {
  if (scheme !== 'system') return scheme
  return prefersDark ? 'dark' : 'light'
}

const usePrefersDark = () => useMediaQuery('(prefers-color-scheme: dark)')
