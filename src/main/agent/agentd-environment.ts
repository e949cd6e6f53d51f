const AGENTD_ENV_ALLOWLIST = [
  'HOME',
  'LANG',
  'LC_ALL',
  'LC_CTYPE',
  'LOGNAME',
  'PATH',
  'TMPDIR',
  'TZ',
  'USER',
] as const

/** The daemon's whole environment: no key, token or setting of ours gets in unless it is named in `extra`. */
export function buildAgentdEnv(
  source: NodeJS.ProcessEnv,
  extra: Record<string, string>,
): Record<string, string> {
  const passed: Record<string, string> = {}
  for (const name of AGENTD_ENV_ALLOWLIST) {
    const value = source[name]
    if (value) passed[name] = value
  }
  return { ...passed, ...extra }
}
