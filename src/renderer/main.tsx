import { QueryClientProvider } from '@tanstack/react-query'
import { type CSSProperties, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { createHashRouter } from 'react-router'
import { RouterProvider } from 'react-router/dom'
import {
  AppearanceProvider,
  copyInLightTheme,
  restCaretWhenIdle,
  stampPlatform,
} from './foundation/appearance/index.ts'
import { guardAgainstDoubleClicks } from './foundation/kit/buttons/double-clicks.ts'
import { Toaster } from './foundation/kit/feedback/toaster.tsx'
import { TooltipProvider } from './foundation/kit/popups/tooltip.tsx'
import { getBridge, queryClient } from './foundation/link/index.ts'
import { AppSettingsProvider } from './foundation/settings/index.ts'
import { preloadConversationScreen, routes } from './routes.tsx'
import './main.css'

const root = document.getElementById('root')
if (!root) throw new Error('Renderer entry could not find #root.')

stampPlatform()
restCaretWhenIdle()
copyInLightTheme()
guardAgainstDoubleClicks()

const router = createHashRouter(routes)
// Links from outside and clicks on notifications.
getBridge()?.app.onNavigate(({ path }) => void router.navigate(path))

// The document paints nothing until this script has run, so drawing at once puts the theme on the very first frame.
flushSync(() =>
  createRoot(root).render(
    <StrictMode>
      <QueryClientProvider client={queryClient}>
        <AppSettingsProvider>
          <AppearanceProvider>
            <TooltipProvider>
              {/* As a transition, a new screen would be drawn in slices and miss the next frame. */}
              <RouterProvider router={router} useTransitions={false} />
            </TooltipProvider>
          </AppearanceProvider>
          <Toaster
            position="bottom-right"
            offset={28}
            style={{ '--width': '336px' } as CSSProperties}
            closeButton
          />
        </AppSettingsProvider>
      </QueryClientProvider>
    </StrictMode>,
  ),
)
preloadConversationScreen()
