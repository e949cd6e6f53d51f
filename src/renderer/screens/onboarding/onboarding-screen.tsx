/*
 * Shows the first-run card, where a person picks an assistant profile and starts with it. The
 * choice is state of the screen: StartingPoints shows and changes it, and useFinishOnboarding
 * turns it into the request that the home route receives. The button runs the finish mutation,
 * which leads on by itself when it succeeds. When it fails, a banner offers enterFirstTask, which
 * goes on without another write.
 */
import { LockKeyhole } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Navigate } from 'react-router'
import { ASSISTANT_PROFILES } from '../../../shared/tasks/assistant-profiles.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { useAppSettings } from '../../foundation/settings/index.ts'
import { SESSION_KEYS, writeJson } from '../../foundation/storage/index.ts'
import { HeaderDragStrip, OrvoMark } from '../../shell/index.ts'
import { StartingPoints } from './starting-points.tsx'
import { useFinishOnboarding } from './use-finish-onboarding.ts'

const TEXT = COPY.onboarding.assistants
const FLOW_VERSION = 3

/** The first run: one card, one choice, and on to the first task. */
export function OnboardingScreen() {
  const [profile, setProfile] = useState(ASSISTANT_PROFILES[0])
  // The hook is called anew with each choice, so the request carries the profile that is selected
  // when the person goes on.
  const { finish, enterFirstTask } = useFinishOnboarding(profile)
  // Finishing writes this same setting, so it can change while the mutation runs. The idle check
  // below then holds the redirect back, which would go to the home route without the profile and
  // its starter prompt.
  const { onboardingCompletedAt } = useAppSettings().settings
  // The empty dependency list keeps startedAt at the time of mounting. Choosing another profile
  // does not move it.
  useEffect(() => {
    writeJson(SESSION_KEYS.onboardingRun, { startedAt: Date.now(), flowVersion: FLOW_VERSION }, 'session')
  }, [])

  // The settings came late, and say that this person has been here before.
  if (onboardingCompletedAt !== null && finish.isIdle) return <Navigate to="/" replace />

  // After a failure the button is no longer busy, so the person can try again as well as continue
  // from the banner.
  return (
    <main className="relative flex h-full flex-col pt-11">
      <HeaderDragStrip />
      <div className="flex min-h-0 flex-1 overflow-y-auto px-6 pt-1 pb-6 [@media(min-height:700px)]:pb-20">
        <div className="m-auto flex w-full max-w-118 flex-col gap-5 rounded-xl bg-card p-8 shadow-md">
          <OnboardingHeader {...COPY.onboarding.welcome} />
          <StartingPoints value={profile} onChange={setProfile} />
          <p className="flex gap-2.5 px-3 text-muted-foreground text-xs/4.5">
            <LockKeyhole className="mt-0.5 size-3.5" />
            {TEXT.body}
          </p>
          {finish.error && (
            <ErrorBanner
              title={TEXT.error}
              detail={finish.error.message}
              action={
                <Button variant="outline" size="sm" shape="pill" className="text-xs" onClick={enterFirstTask}>
                  {TEXT.continueAnyway}
                </Button>
              }
            />
          )}
          <BusyButton
            size="lg"
            busy={finish.isPending}
            busyLabel={TEXT.pending}
            onClick={() => finish.mutate()}
          >
            Start with {profile.label}
          </BusyButton>
        </div>
      </div>
    </main>
  )
}

/**
 * Without a body, or with an empty one, the paragraph and its margin are left out.
 */
function OnboardingHeader({ title, body }: { title: string; body?: string }) {
  return (
    <header className="flex flex-col items-center text-center">
      <OrvoMark className="mb-4 size-12 rounded-lg bg-primary text-primary-foreground" />
      <h1 className="font-semibold text-3xl">{title}</h1>
      {body && <p className="mt-2 text-balance text-muted-foreground">{body}</p>}
    </header>
  )
}
