/*
 * Registers the handlers through which a window chooses a project, scans it, and asks for edits or
 * checks. State is kept per caller: the open project, at most one reading and one check run, and
 * the commands the user has allowed. Scans and workspace reviews go through one helper that holds
 * the reading slot, carries the abort signal and sends thinned progress to the page. Writing
 * drafts, replacing text and running commands not yet allowed first put a question to the user. A
 * project has to be chosen before the other project work can succeed.
 */
import { basename } from 'node:path'
import type { QualityEvents } from '../../bridge/services/quality'
import type { KnownStates } from '../../review/model/project-copy'
import type { ScanProgress } from '../../review/model/records'
import { answering } from '../answering'
import type { Caller, Host } from '../host'
import type { ReaderProgram } from '../source-reader'
import { CircuitBreaker } from './checks/circuit-breaker'
import { type CheckCommand, type CheckKind, checkCommands } from './checks/commands'
import { runCheck } from './checks/run-check'
import type { OpenProject, ReadOptions } from './open-project'
import { ownPath } from './own-path'
import { folderAt } from './project'
import { replaceText } from './replace-text'
import { checkPlace, needPackages, writeDrafts } from './write-drafts'

/** The page tries again when it reads exactly this. */
const busy = { success: false, error: 'A project operation is already in progress.' } as const
const notChosen = 'Choose a project first.'
const progressMs = 100

/** What one window reviews. */
class ReviewWindow {
  open: OpenProject | undefined
  /** Reads the project. */
  reading: { stop: AbortController; ended: Promise<unknown> } | undefined
  /** Runs its checks. */
  checking: AbortController | undefined
  /** Commands that the user has let run here. */
  readonly allowed = new Set<string>()
  /**
   * Kept with the window, so failures noted in one run still count in the next.
   */
  readonly breaker = new CircuitBreaker()
}

/** Shows windows what has changed in a project. Reading one starts nothing of it; its checks run only when asked for. */
export function serveReview(host: Host, reader: ReaderProgram = {}): void {
  // An entry appears on a caller's first request that needs one and goes when that caller is gone.
  const windows = new Map<Caller, ReviewWindow>()

  function windowOf(caller: Caller): ReviewWindow {
    const known = windows.get(caller)
    if (known) return known
    const window = new ReviewWindow()
    windows.set(caller, window)
    // Closing the window stops its work too: the signals end a reading or check run under way, and
    // the open project is closed.
    caller.gone.addEventListener('abort', () => {
      windows.delete(caller)
      window.reading?.stop.abort()
      window.checking?.abort()
      window.open?.close()
    })
    return window
  }

  // The root comes from the window's own open project, not from the request, so the page cannot
  // name another folder. Throws when nothing is open.
  const rootOf = (caller: Caller): string => {
    const root = windows.get(caller)?.open?.project.root
    if (!root) throw new Error(notChosen)
    return root
  }

  /** One reading at a time: the caller makes sure that none is under way. */
  async function reading<Result>(
    caller: Caller,
    known: KnownStates,
    work: (window: ReviewWindow, options: ReadOptions) => Promise<Result>,
  ) {
    const window = windowOf(caller)
    const stop = new AbortController()
    const onProgress = paced((progress) => caller.send('quality:scan-progress', progress))
    const answer = answering(() => work(window, { signal: stop.signal, known, onProgress }))
    // A fresh object for each reading, so that the cleanup below can tell its own entry from a
    // later one.
    const mine = { stop, ended: answer }
    window.reading = mine
    try {
      return await answer
    } finally {
      if (window.reading === mine) window.reading = undefined
    }
  }

  host.handle('quality:choose', async ({ recentPath, scope = 'round', known }, caller) => {
    const chosen =
      recentPath ??
      (await host.ask(caller, { kind: 'open-folder', title: 'hostQuestions.chooseProject' }))?.[0]
    // Nothing has been touched yet, so backing out of the dialog leaves the current project and
    // any reading as they were.
    if (!chosen) return { success: true, canceled: true }
    // Whoever chooses a project is done with the last one.
    const window = windowOf(caller)
    // Aborting only asks the reading to stop, so its end is awaited as well. The loop looks again
    // because another request may have taken the slot during the wait.
    while (window.reading) {
      window.reading.stop.abort()
      await window.reading.ended
    }
    return reading(caller, known, async (_, options) => {
      const folder = await folderAt(chosen)
      // Choosing the folder that is already open rescans it and keeps the commands allowed so far.
      if (window.open?.project.root === folder) return window.open.scan(options)
      // Loaded only when a project is really opened; the import at the top brings in types alone.
      const { OpenProject } = await import('./open-project')
      const onChange = (root: string) => caller.send('quality:workspace-changed', { root })
      const open = await OpenProject.open(host.folder, folder, reader, onChange, options.signal)
      try {
        const answer = await open.scan(options, {
          scope,
          onFirst: (first) => caller.send('quality:first-changes', first),
        })
        // A scan may finish although it was aborted meanwhile. Throwing here keeps the former
        // project in place and sends the new one to the catch below.
        options.signal.throwIfAborted()
        window.open?.close()
        window.open = open
        // Permission belongs to the project: the same "npm test" runs different code in another
        // folder.
        window.allowed.clear()
        return answer
      } catch (error) {
        // The window does not hold the new project yet, so nobody else would close it.
        open.close()
        throw error
      }
    })
  })

  host.handle('quality:scan', async ({ known }, caller) => {
    // Whoever asks for it wants all of it, and can wait.
    const window = windowOf(caller)
    await window.open?.readSymbols()
    // Waits for the running reading instead of stopping it. If two scans wait, the first to wake
    // takes the slot and the other finds it taken and waits again. No await may come between this
    // loop and the call below, or both could start.
    while (window.reading) await window.reading.ended
    return reading(caller, known, async ({ open }, options) => {
      if (!open) throw new Error(notChosen)
      return open.scan(options)
    })
  })

  host.handle('quality:review-workspace', async ({ known, ...choice }, caller) => {
    // Answers at once instead of queueing; the page is the one to try again.
    if (windowOf(caller).reading) return busy
    return reading(caller, known, async ({ open }, options) => {
      if (!open) throw new Error(notChosen)
      return open.reviewWorkspace(choice, options)
    })
  })

  host.handle('quality:take-pieces', ({ name }, caller) =>
    answering(async () => {
      const { open } = windowOf(caller)
      if (!open) throw new Error(notChosen)
      return open.takePieces(name)
    }),
  )

  host.handle('quality:reveal-file', ({ relativePath }, caller) =>
    answering(async () => {
      await host.shell.revealPath(await ownPath(rootOf(caller), relativePath))
    }),
  )

  host.handle('quality:write-tests', ({ drafts }, caller) =>
    answering(async () => {
      // Taken before the question, so the drafts go to the project that was open when the user was
      // asked.
      const root = rootOf(caller)
      // All places are checked first, so a bad path throws before the user is asked and before
      // anything is written.
      for (const { path } of drafts) checkPlace(path)
      const accepted = await host.ask(caller, {
        kind: 'confirm',
        title: 'hostQuestions.createTests.title',
        text: 'hostQuestions.createTests.text',
        accept: 'hostQuestions.createTests.accept',
        values: { count: drafts.length, files: drafts.map(({ path }) => path).join('\n') },
      })
      if (!accepted) return { canceled: true }
      await writeDrafts(root, drafts)
      return { installNeeded: await needPackages(root, drafts) }
    }),
  )

  // Serves both directions of a patch. With before "a" and after "b", a repair replaces "a" with
  // "b" and a restore replaces "b" with "a".
  const replace = (caller: Caller, path: string, from: string, to: string, how: 'repair' | 'restore') =>
    answering(async () => {
      const root = rootOf(caller)
      const accepted = await host.ask(caller, {
        kind: 'confirm',
        title: `hostQuestions.${how}.title`,
        text: 'hostQuestions.replacesFile',
        accept: `hostQuestions.${how}.accept`,
        values: { path, folder: root },
      })
      if (!accepted) return { canceled: true }
      await replaceText(host.folder, root, { path, from, to })
      return {}
    })
  host.handle('quality:apply-remediation', ({ patch: { path, before, after } }, caller) =>
    replace(caller, path, before, after, 'repair'),
  )
  host.handle('quality:revert-remediation', ({ patch: { path, before, after } }, caller) =>
    replace(caller, path, after, before, 'restore'),
  )

  /** Checks are the project's own code, and may be somebody else's: the user sees each command before it first runs. */
  async function mayRun(caller: Caller, root: string, commands: readonly CheckCommand[]): Promise<boolean> {
    const { allowed } = windowOf(caller)
    // Permission is for the exact line: "npm" with "run" and "test" becomes "npm run test", and a
    // changed argument asks again.
    const lines = commands.map(({ command, args }) => [command, ...args].join(' '))
    if (lines.every((line) => allowed.has(line))) return true
    // One new line is enough to ask, and the question then lists the whole set, including lines
    // already allowed.
    const accepted = await host.ask(caller, {
      kind: 'confirm',
      title: 'hostQuestions.runChecks.title',
      text: 'hostQuestions.runChecks.text',
      accept: 'hostQuestions.runChecks.accept',
      values: { project: basename(root), commands: lines.join('\n') },
    })
    if (accepted) for (const line of lines) allowed.add(line)
    return accepted !== null
  }

  const runChecks = (kinds: readonly CheckKind[], caller: Caller) =>
    answering(async () => {
      const window = windowOf(caller)
      const { breaker } = window
      const root = rootOf(caller)
      // No await stands between this test and setting the field below, so two requests cannot both
      // get past it.
      if (window.checking) throw new Error('The checks of this project are already running.')
      if (breaker.state === 'open') return { evidence: [], circuitOpen: true, breakerState: breaker.state }
      const stop = new AbortController()
      window.checking = stop
      try {
        const commands = await checkCommands(root, kinds)
        const evidence = []
        // A refusal takes the same way out as a cancel: the loop breaks at once and the answer has
        // no evidence and canceled true. With no commands there is no question, and canceled stays
        // false.
        if (commands.length > 0 && !(await mayRun(caller, root, commands))) stop.abort()
        for (const [completed, command] of commands.entries()) {
          if (stop.signal.aborted) break
          const { title } = command
          // Sent before the command runs, so three commands report 0, 1 and 2 of 3.
          caller.send('quality:verification-progress', { title, completed, total: commands.length })
          const found = await runCheck(root, command, stop.signal)
          // A check cut short says nothing about the project, so its result is neither kept nor
          // noted by the breaker.
          if (stop.signal.aborted) break
          // Only the status "error" counts as a failure here; a check that ends with another
          // status counts as a working run.
          breaker.note(found.status !== 'error')
          evidence.push(found)
        }
        return { evidence, canceled: stop.signal.aborted, breakerState: breaker.state }
      } finally {
        window.checking = undefined
      }
    })

  host.handle('quality:run-checks', ({ checks }, caller) => runChecks(checks, caller))

  host.handle('quality:cancel-verification', (_, caller) => {
    const { checking } = windowOf(caller)
    // Only signals the run. The field stays set until the run has ended, so new checks are refused
    // until then.
    checking?.abort()
    return { success: true, canceled: checking !== undefined }
  })

  host.onShutdown(() => {
    for (const { open } of windows.values()) open?.close()
  })
}

/** The first and then at most ten a second: nobody reads faster. */
function paced(report: (progress: QualityEvents['quality:scan-progress']) => void) {
  // Example: reports of one phase at 0, 40 and 100 ms send the first and the third; the second is
  // dropped, not sent later. A new phase at 40 ms goes out at once and restarts the interval.
  let last: { phase: string; at: number } | undefined
  return (progress: ScanProgress) => {
    const at = Date.now()
    if (last?.phase === progress.phase && at - last.at < progressMs) return
    last = { phase: progress.phase, at }
    report(progress)
  }
}
