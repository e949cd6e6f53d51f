/** Something the confinement kept a command from doing. */
export interface SandboxViolation {
  operation: string
  target: string
  /** The whole line. */
  raw: string
}

const DENIAL = /\bdeny\(\d+\)\s+([a-z\d-]+\*?)\s+(.+)$/i

/** Finds the denials that macOS reports among a command's own error output. */
export function parseViolations(stderr: string): SandboxViolation[] {
  return stderr.split('\n').flatMap(line => {
    const raw = line.trim()
    const [, operation, target] = DENIAL.exec(raw) ?? []
    return operation && target ? [{ operation, target, raw }] : []
  })
}
