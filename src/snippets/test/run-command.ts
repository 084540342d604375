import { spawn } from 'node:child_process'

/** How a program ended; no code where it had to be stopped. */
export interface Ending {
  code: number | null
  output: string
  errors: string
}

const patienceMs = 120_000

export function runCommand(command: string, cwd: string, env: Record<string, string> = {}): Promise<Ending> {
  return new Promise((resolve) => {
    const child = spawn('sh', ['-c', command], { cwd, env: { ...process.env, ...env }, detached: true })
    const ending: Ending = { code: null, output: '', errors: '' }
    child.stdin.end()
    child.stdout.setEncoding('utf8').on('data', (text) => (ending.output += text))
    child.stderr.setEncoding('utf8').on('data', (text) => (ending.errors += text))
    // The whole group: a shell would leave its program running.
    const timer = setTimeout(() => process.kill(-child.pid!, 'SIGKILL'), patienceMs)
    child.on('close', (code) => {
      clearTimeout(timer)
      resolve({ ...ending, code })
    })
  })
}
