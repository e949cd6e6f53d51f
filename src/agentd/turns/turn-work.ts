import { fixtureTurns } from '../fixtures/fixture-turns.ts'
import { type LocalToolServices, localTools } from '../tools/local-tools.ts'
import { agentLoop } from './agent-loop.ts'
import type { StepServices } from './model-step.ts'
import type { TurnWork } from './run-turn.ts'

/** What turns do, with all tools. The daemon loads this once it has started: it is most of the daemon's code. */
export function turnWork(services: LocalToolServices & StepServices & { env: NodeJS.ProcessEnv }): TurnWork {
  const executeTool = localTools(services)
  return fixtureTurns({ ...services, executeTool }) ?? agentLoop({ ...services, executeTool })
}
