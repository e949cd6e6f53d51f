import { Navigate, type RouteObject } from 'react-router'
import { NotFoundScreen, RouteErrorBoundary } from './shell/routing/fallback-screens.tsx'
import { OnboardingRoute, RequireOnboardingComplete } from './shell/routing/onboarding-gate.tsx'
import { ShellLayout } from './shell/shell-layout.tsx'

/** Most launches open on the home screen. Every other screen is `lazy`, so that first paint does not wait for it. */
const screens: RouteObject[] = [
  { path: '/', element: null },

  { path: '/conversation/:conversationId', element: null },
  { path: '/agents/:agentId/new', element: null },

  { path: '/files/:tab?', element: null },

  { path: '/customize', element: <Navigate to="/customize/settings" replace /> },
  { path: '/customize/:sectionId/:pluginId?', element: null },
  { path: '/organization', element: <Navigate to="/customize/organization" replace /> },

  { path: '*', Component: NotFoundScreen },
]

const topLevel = { ErrorBoundary: RouteErrorBoundary, HydrateFallback: () => null }

export const routes: RouteObject[] = [
  {
    ...topLevel,
    Component: OnboardingRoute,
    children: [{ path: '/onboarding/*', element: null }],
  },
  {
    ...topLevel,
    Component: RequireOnboardingComplete,
    children: [{ Component: ShellLayout, children: screens }],
  },
]
