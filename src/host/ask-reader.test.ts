/*
 * Tests the reading of source code in a separate process, using the built reader program and a
 * small project in a temporary folder. The first test follows one task to its answer, to a stop
 * and to a timeout, and checks that the reader is closed after each. The second kills a host
 * outright while its reader is stuck in an endless loop, and waits for the reader to be gone as
 * well.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { projectFiles } from '../source-code/project-files'
import { builtReader } from '../source-code/test/built-reader'
import { askReader } from './ask-reader'
import { SourceReader } from './source-reader'

const root = mkdtempSync(join(tmpdir(), 'project-'))
let program = ''

beforeAll(async () => {
  program = await builtReader()
  mkdirSync(join(root, 'src/made'), { recursive: true })
  writeFileSync(join(root, 'src/a.ts'), "import { b } from './b'\nexport const a = b()\n")
  writeFileSync(join(root, 'src/b.py'), 'def b(): pass\n')
  writeFileSync(join(root, 'src/made/c.ts'), 'export const c = 1\n')
  // Four bytes times 500,000 make a file of 2,000,000 bytes, which has to turn up in `tooLarge`.
  writeFileSync(join(root, 'large.ts'), 'a()\n'.repeat(500_000))
  writeFileSync(join(root, '.gitignore'), 'made/\n')
  // A link back to the root: whoever followed it would find the same files again and again.
  symlinkSync(root, join(root, 'src/again'))
})

test('a process of its own reads the files of a project, and ends with the signal', async () => {
  const { paths, tooLarge } = await projectFiles(root, (path) => /\.(?:ts|py)$/.test(path))
  expect([paths, tooLarge]).toEqual([['src/a.ts', 'src/b.py'], ['large.ts']])
  const close = vi.spyOn(SourceReader.prototype, 'close')
  // The file that does not exist is left out of the answer and does not fail the task.
  const outlines = await askReader('outlines', { root, paths: [...paths, 'gone.ts'] }, { program })
  expect(Object.keys(outlines)).toEqual(paths)
  expect(outlines['src/a.ts']!.imports).toEqual(['./b'])

  const stop = new AbortController()
  const stopped = askReader('outlines', { root, paths }, { program, signal: stop.signal })
  stop.abort()
  await expect(stopped).rejects.toThrow('Stopped.')
  await expect(askReader('outlines', { root, paths }, { program, patienceMs: 1 })).rejects.toThrow('too long')
  // One success, one stop and one timeout: each has closed its reader exactly once.
  expect(close).toHaveBeenCalledTimes(3)
})

test('it ends with the host that it reads for, whatever it is busy with', async () => {
  // Loaded into the reader before its own program. Half a second after the first message it
  // reports "busy" and then loops for ever. The loop starts in the callback of `send`, so that the
  // report is out before the process is blocked and can handle no further event.
  const busy = `data:text/javascript,process.once('message', () =>
    setTimeout(() => process.send('busy', () => { for (;;) {} }), 500))`
  const host = `const reader = require('node:child_process').fork(${JSON.stringify(program)}, {
    execArgv: ['--import', ${JSON.stringify(busy)}], stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  reader.send({ task: 'none' })
  reader.on('message', (message) => message === 'busy' && console.log(reader.pid))`
  const { stdout, kill } = spawnHost(host)
  const reader = Number(await new Promise((resolve) => stdout.once('data', resolve)))
  expect(isRunning(reader)).toBe(true)
  // SIGKILL cannot be caught, so the host has no chance to end its reader itself.
  kill()
  await expect.poll(() => isRunning(reader), { timeout: 10_000 }).toBe(false)
})

function spawnHost(script: string) {
  const host = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  return { stdout: host.stdout, kill: () => host.kill('SIGKILL') }
}

function isRunning(pid: number): boolean {
  try {
    // Signal 0 is not delivered: it only checks that the process exists, and throws where it does
    // not.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
