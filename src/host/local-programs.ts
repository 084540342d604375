import { type ChildProcess, execFile, spawn } from 'node:child_process'

/** Programs that still run. What they started in turn ends with them. */
export const localPrograms = new Set<ChildProcess>()

/**
 * Ends a program and its group when this process is killed: few notice that their input has closed. On Windows nobody
 * does it for us.
 */
export function endWithUs(child: ChildProcess): void {
  if (process.platform === 'win32') return
  // Its input, too, closes with us; then `read` comes back.
  const watch = spawn('/bin/sh', ['-c', 'read -r _; kill -9 "-$0"', String(child.pid)], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  watch.on('error', () => {})
  child.once('close', () => watch.kill('SIGKILL'))
}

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
