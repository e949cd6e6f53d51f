import { type ReactNode, useLayoutEffect, useMemo, useSyncExternalStore } from 'react'
import { radianceToCssVar } from '../../../shared/theme-radiance.ts'
import { useAppSettings } from '../settings/index.ts'
import { accentToHex } from './accent.ts'
import { applyTheme } from './apply-theme.ts'
import { dotsToDataUri, textureFor } from './texture.ts'

/** Dresses the window in the person's appearance before each paint, and lays the dots under the interface. */
export function AppearanceProvider({ children }: { children: ReactNode }) {
  const { appearance } = useAppSettings().settings
  const systemScheme = usePrefersDark() ? 'dark' : 'light'
  const scheme = appearance.scheme === 'system' ? systemScheme : appearance.scheme
  const accent = accentToHex(appearance.accent)
  const radiance = radianceToCssVar(appearance.radiance)
  const { step } = appearance.texture

  useLayoutEffect(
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

const darkPreference = () => matchMedia('(prefers-color-scheme: dark)')

function watchDarkPreference(onChange: () => void): () => void {
  const query = darkPreference()
  query.addEventListener('change', onChange)
  return () => query.removeEventListener('change', onChange)
}

const usePrefersDark = () => useSyncExternalStore(watchDarkPreference, () => darkPreference().matches)
