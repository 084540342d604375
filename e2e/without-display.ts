/*
 * Runs the built program in a Node process of its own and gathers both output streams in one
 * string, which stays readable after the start. The wait ends with the first link or with the
 * exit, whichever comes first.
 */
import { spawn } from 'node:child_process'
import { onTestFinished } from 'vitest'

/** Starts the program as on a machine without a display. Answers its first link, or its last words. */
export async function startWithoutDisplay(home: string, env: Record<string, string> = {}) {
  // Removed from what is inherited only: env is spread last and can set them again.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, KORRINDAL_HEADLESS: ___, ...inherited } = process.env
  const child = spawn(
    process.execPath,
    ['-e', `import('./build/host/main.js').then(({ start }) => start())`],
    { env: { ...inherited, KORRINDAL_HOME: home, ...env } },
  )
  onTestFinished(() => void child.kill('SIGKILL'))
  let output = ''
  const link = await new Promise<string | undefined>((done) => {
    for (const stream of [child.stdout, child.stderr]) {
      stream.on('data', (data) => {
        output += data
        const found = /http:\S+/.exec(output)
        if (found) done(found[0])
      })
    }
    child.once('exit', () => done(undefined))
  })
  return {
    link: link ?? '',
    output: () => output,
    async quit() {
      // Listens before the signal is sent, so the exit can't be missed.
      const exited = new Promise((done) => child.once('exit', done))
      child.kill('SIGTERM')
      return exited
    },
  }
}
