import { type ChildProcess, execFile } from 'node:child_process'

/** Programs that still run. What they started in turn ends with them. */
export const localPrograms = new Set<ChildProcess>()

export function killLocalPrograms(): void {
  for (const child of localPrograms) killTree(child, 'SIGKILL')
}

/** Ends a program that leads a process group of its own, and the whole group with it. */
export function killTree({ pid }: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
  if (!pid) return
  if (process.platform === 'win32') {
    execFile('taskkill', ['/pid', String(pid), '/t', '/f'], { windowsHide: true }, () => {})
    return
  }
  try {
    process.kill(-pid, signal)
  } catch {
    // Nobody is left.
  }
}
