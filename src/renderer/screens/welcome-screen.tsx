/*
 * Shows whether the application answers and whether the agent runtime is up. On mount, one query
 * asks for the application's info and one subscription follows the runtime's health. Each fills
 * its own line of the list, so either can fail alone.
 */
import { useEffect, useState } from 'react'
import type { AppInfo, RuntimeHealth } from '../../shared/application.ts'
import { BRAND } from '../../shared/brand.ts'
import { mutatePath, queryPath, subscribePath } from '../foundation/link/index.ts'

/** Shown until there are tasks to show: whether everything that does the work is up. */
export function WelcomeScreen() {
  const [info, setInfo] = useState<AppInfo | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  // Stands until the first report is in, so that the line does not begin as a failure.
  const [health, setHealth] = useState<RuntimeHealth>({ state: 'starting', message: null })
  useEffect(() => {
    // Asked once for each mount. Until it settles, both info and failure are null, and the line
    // reads as connecting.
    queryPath('system.info').then(setInfo, (error: Error) => setFailure(error.message))
    return subscribePath('system.runtimeHealthWatch', undefined, {
      next: setHealth,
      // A broken subscription is shown like a failed runtime, and so brings up the retry button as
      // well.
      error: ({ message }) => setHealth({ state: 'failed', message }),
    })
  }, [])

  return (
    <main className="welcome">
      <h1>{BRAND.name}</h1>
      <p className="lead">Hand over a task. It is done on your own machine, and you are asked first.</p>
      <ul className="parts" aria-label="Status">
        <Part
          name="Application"
          state={info ? 'healthy' : failure ? 'failed' : 'starting'}
          detail={info ? `Version ${info.version}` : (failure ?? 'Connecting …')}
        />
        <Part
          name="Agent runtime"
          state={health.state}
          detail={health.message ?? (health.state === 'healthy' ? 'Ready' : 'Starting …')}
        />
      </ul>
      {health.state === 'failed' && (
        <button type="button" onClick={() => void mutatePath('system.runtimeRetry')}>
          Try again
        </button>
      )}
    </main>
  )
}

function Part({ name, state, detail }: { name: string; state: RuntimeHealth['state']; detail: string }) {
  return (
    <li data-state={state}>
      <span className="name">{name}</span>
      <span className="detail" role="status">
        {detail}
      </span>
    </li>
  )
}
