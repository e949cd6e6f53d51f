import { Navigate, type RouteObject } from 'react-router'
import { HomeRoute } from './screens/home/home-screen.tsx'
import { NotFoundScreen, RouteErrorBoundary } from './shell/routing/fallback-screens.tsx'
import { OnboardingRoute, RequireOnboardingComplete } from './shell/routing/onboarding-gate.tsx'
import { ShellLayout } from './shell/shell-layout.tsx'

const PRELOAD_AFTER_MS = 500

const onboardingScreen = async () => ({
  Component: (await import('./screens/onboarding/onboarding-screen.tsx')).OnboardingScreen,
})
const conversationScreen = async () => ({
  Component: (await import('./workspace/task/conversation-screen.tsx')).ConversationScreen,
})
const filesScreen = async () => ({
  Component: (await import('./screens/library/files-screen.tsx')).FilesScreen,
})
const customizeScreen = async () => ({
  Component: (await import('./screens/settings/customize-screen.tsx')).CustomizeScreen,
})

/** Nearly every session opens a task, so that screen's code is loaded in idle time after the first paint. */
export function preloadConversationScreen(): void {
  // A failure shows when the route asks for the screen itself.
  setTimeout(() => requestIdleCallback(() => void conversationScreen().catch(() => {})), PRELOAD_AFTER_MS)
}

/** Most launches open on the home screen. Every other screen is `lazy`, so that first paint does not wait for it. */
const screens: RouteObject[] = [
  { path: '/', Component: HomeRoute },

  { path: '/conversation/:conversationId', lazy: conversationScreen },
  { path: '/agents/:agentId/new', lazy: conversationScreen },

  { path: '/files/:tab?', lazy: filesScreen },

  { path: '/customize', element: <Navigate to="/customize/settings" replace /> },
  { path: '/customize/:sectionId/:pluginId?', lazy: customizeScreen },
  { path: '/organization', element: <Navigate to="/customize/organization" replace /> },

  { path: '*', Component: NotFoundScreen },
]

const topLevel = { ErrorBoundary: RouteErrorBoundary, HydrateFallback: () => null }

export const routes: RouteObject[] = [
  {
    ...topLevel,
    Component: OnboardingRoute,
    children: [{ path: '/onboarding/*', lazy: onboardingScreen }],
  },
  {
    ...topLevel,
    Component: RequireOnboardingComplete,
    children: [{ Component: ShellLayout, children: screens }],
  },
]
