/**
 * The environment for every program we start. The person's own model keys may have come in through ours, and
 * no child needs them.
 */
export function childEnvironment(own: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const environment: Record<string, string> = {}
  for (const [name, value] of Object.entries(own)) {
    if (value !== undefined && !MODEL_KEYS.has(name)) environment[name] = value
  }
  return environment
}

const MODEL_KEYS: ReadonlySet<string> = new Set(['ANTHROPIC_API_KEY', 'OPENAI_API_KEY'])
