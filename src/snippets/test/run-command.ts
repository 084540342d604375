import { spawn } from 'node:child_process'

/** How a program ended; no code where it had to be stopped. */
export interface Ending {
  code: number | null
  output: string
  errors: string
}

const patienceMs = 120_000

/** @param enough ends the command once it has printed this */
export function runCommand(
  command: string,
  cwd: string,
  env: Record<string, string> = {},
  enough?: string,
): Promise<Ending> {
  return new Promise((resolve) => {
    const child = spawn('sh', ['-c', command], { cwd, env: { ...process.env, ...env }, detached: true })
    const ending: Ending = { code: null, output: '', errors: '' }
    // The whole group: a shell would leave its program running.
    const stop = () => process.kill(-child.pid!, 'SIGKILL')
    const timer = setTimeout(stop, patienceMs)
    child.stdin.end()
    child.stdout.setEncoding('utf8').on('data', (text) => {
      ending.output += text
      if (enough && ending.output.includes(enough)) stop()
    })
    child.stderr.setEncoding('utf8').on('data', (text) => (ending.errors += text))
    child.on('close', (code) => {
      clearTimeout(timer)
      resolve({ ...ending, code })
    })
  })
}
