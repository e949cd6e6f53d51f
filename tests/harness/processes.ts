import { execFileSync } from 'node:child_process'

interface Process {
  pid: number
  parent: number
  command: string
}

function runningProcesses(): Process[] {
  // An option for each: by POSIX a column's heading, which "=" begins, goes on to the end of its option, past commas.
  const columns = ['pid=', 'ppid=', 'stat=', 'command='].flatMap(column => ['-o', column])
  // Without "ww" a Mac cuts each line off at the width of the terminal.
  const table = execFileSync('ps', ['-Aww', ...columns], { encoding: 'utf8' })
  return table.split('\n').flatMap((line): Process[] => {
    const [, pid, parent, state, command] = /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? []
    // Some containers never clear away the dead.
    return !command || state?.startsWith('Z') ? [] : [{ pid: Number(pid), parent: Number(parent), command }]
  })
}

export const childrenOf = (parent: number, running = runningProcesses()): Process[] =>
  running.filter(process => process.parent === parent)

/** Everything that a process has started, and what that has started in turn. */
export function startedBy(parent: number, running = runningProcesses()): Process[] {
  return childrenOf(parent, running).flatMap(child => [child, ...startedBy(child.pid, running)])
}

export const daemonsOf = (pid: number) =>
  startedBy(pid).filter(({ command }) => command.startsWith('Orvo Agent Runtime'))

/** Unlike `process.kill(pid, 0)` this does not take the dead for alive that a container never clears away. */
export const isRunning = (pid: number): boolean => runningProcesses().some(process => process.pid === pid)

export const stillRunning = (processes: Process[]) => {
  const running = new Set(runningProcesses().map(({ pid }) => pid))
  return processes.filter(({ pid }) => running.has(pid))
}
