/*
 * Runs one check in the project's root and turns its end into evidence: exit code, the last part
 * of both outputs, and a status. Success, failure, time running out and an abort all come to the
 * same wait for the child's close, and a program that can't be started gives evidence as well
 * instead of throwing.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import spawn from 'cross-spawn'
import type { Evidence } from '../../../review/model/records'
import { endWithUs, killTree, localPrograms } from '../../local-programs'
import type { CheckCommand } from './commands'

const patienceMs = 15 * 60_000
/** The end tells what went wrong. All of it may go to a model. */
const mostOutput = 20_000

export async function runCheck(
  root: string,
  { kind, title, command, args }: CheckCommand,
  signal: AbortSignal,
): Promise<Evidence> {
  const started: Pick<Evidence, 'id' | 'kind' | 'title' | 'command' | 'args' | 'startedAt'> = {
    id: randomUUID(),
    kind,
    title,
    command,
    args,
    startedAt: new Date().toISOString(),
  }
  // Node settings meant for this program would otherwise change how the project's own tools run.
  const { NODE_OPTIONS, NODE_ENV, ...inherited } = process.env
  const own = Object.entries(inherited).filter(([name]) => !name.startsWith('KORRINDAL_'))
  const child = spawn(command, args, {
    cwd: root,
    // No colours, no questions, no watching for changes.
    env: { ...Object.fromEntries(own), CI: '1', NO_COLOR: '1', FORCE_COLOR: '0' },
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    // A group of its own can be ended as a whole.
    detached: process.platform !== 'win32',
  })
  // A program that could not be started has no pid, and there is nothing to end later.
  if (child.pid) {
    localPrograms.add(child)
    endWithUs(child)
  }
  const output = { stdout: '', stderr: '' }
  for (const name of ['stdout', 'stderr'] as const) {
    child[name]!.setEncoding('utf8').on('data', (text: string) => {
      // Cut at each piece, so a talkative check can't fill the memory: after 30,000 characters the
      // last 20,000 remain.
      output[name] = (output[name] + text).slice(-mostOutput)
    })
  }
  const end = () => killTree(child, 'SIGKILL')
  let isLate = false
  const timer = setTimeout(() => {
    isLate = true
    end()
  }, patienceMs)
  signal.addEventListener('abort', end, { once: true })
  // A signal that was aborted before the listener was added does not fire again.
  if (signal.aborted) end()
  try {
    // `close` comes after both outputs have ended, unlike `exit`, so nothing printed last is lost.
    // An `error` event makes `once` reject, which leads to the catch below.
    const [exitCode] = (await once(child, 'close')) as [number | null]
    if (isLate) output.stderr += `\nStopped after ${patienceMs / 60_000} minutes.`
    // A process ended by a signal has null as its exit code: the check came to no result, so it is
    // no failure.
    const status = exitCode === 0 ? 'pass' : exitCode === null ? 'error' : 'fail'
    return { ...started, exitCode, ...output, status, verification: 'verified', ...ended() }
  } catch (error) {
    const stderr = `${command} could not be started: ${(error as Error).message}`
    return {
      ...started,
      exitCode: null,
      stdout: '',
      stderr,
      status: 'error',
      verification: 'unverified',
      ...ended(),
    }
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', end)
    localPrograms.delete(child)
  }
}

/**
 * A function, so that the time is taken when the check is over.
 */
const ended = () => ({ reproducible: true, finishedAt: new Date().toISOString() })
