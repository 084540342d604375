import { closeSync, constants, existsSync, openSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import type { IPty } from '@lydell/node-pty'
import type { Events } from '../../bridge/contract'
import { thisUser } from '../this-user'
import { programInFront } from './program-in-front'
import { TerminalModes } from './terminal-modes'

interface TerminalPage {
  onData(data: string): void
  onExit(end: Events['terminal:exit']): void
}

/** How much text a page gets at once, and how often: a megabyte in a second, which it can still draw. */
const mostCharacters = 16_384
const pace = 16
/** What a page that is loaded anew shows of earlier output. */
const longestPast = 200_000
/** Asked once more, the page would answer into whatever runs now. */
const questions = /\x1b(?:\[(?:[?>=]?\d*[cn]|\?u|\?\d+\$p)|\]\d+;\?(?:\x07|\x1b\\)|P[+$]q[^\x1b]*\x1b\\)/g
/** For a shell that prints nothing at its start. */
const longestStart = 1000
/**
 * What is half typed must not become the beginning of another command. Shells go to the line's end and clear it by
 * these keys, those of Windows by Ctrl+End and Ctrl+Home: an Escape before a letter is Alt there.
 */
const clearLine = process.platform === 'win32' ? '\x1b[1;5F\x1b[1;5H' : '\x05\x15'

/** The user's shell in a pseudo-terminal. There is one at a time; it can be started anew after it has ended. */
export class Terminal {
  #starting: Promise<void> | undefined
  #shell: IPty | undefined
  #size = { cols: 80, rows: 24 }
  #modes = new TerminalModes()
  #past = ''

  constructor(private readonly page: TerminalPage) {}

  /** Settles once the shell takes input. Whoever calls while one lives, or is on its way, gets that one. */
  start(folder: string): Promise<void> {
    this.#starting ??= this.#start(folder).catch((error: unknown) => {
      this.#starting = undefined
      throw error
    })
    return this.#starting
  }

  get isAlive(): boolean {
    return this.#shell !== undefined
  }

  write(data: string): void {
    this.#shell?.write(data)
  }

  /** Types a command where the shell reads it. Answers the program that would have got it instead. */
  async run(command: string): Promise<string | undefined> {
    const shell = this.#shell
    if (!shell) throw new Error('The shell has ended.')
    // What a shell starts by itself, or ran just now, is soon over.
    const patience = performance.now() + longestStart
    let busyWith = await programInFront(shell.pid)
    while (busyWith && performance.now() < patience) {
      await pause(100)
      busyWith = await programInFront(shell.pid)
    }
    if (!busyWith) shell.write(`${clearLine}${command}${command.endsWith('\n') ? '' : '\r'}`)
    return busyWith
  }

  resize(cols: number, rows: number): void {
    this.#size = { cols, rows }
    this.#shell?.resize(cols, rows)
  }

  /** For a screen that has seen nothing yet. What fills the screen draws itself anew when its width changes. */
  redraw(): void {
    this.page.onData(this.#past.replace(questions, '') + this.#modes)
    const { cols, rows } = this.#size
    this.#shell?.resize(cols + 1, rows)
  }

  end(): void {
    this.#shell?.kill()
  }

  async #start(folder: string): Promise<void> {
    // In a folder that is not there the shell would end with a message of its own kind.
    await stat(folder)
    // Loaded with the first terminal: a system that its binary does not fit lacks nothing else.
    // Not its release 1.1: that one stops this process until the shell has read all that it is given.
    const { spawn } = await import('@lydell/node-pty')
    const [program, ...options] = userShell()
    const shell = spawn(program!, options, {
      name: 'xterm-256color',
      cwd: folder,
      env: ownEnvironment(),
      ...this.#size,
    })
    const leave = stayIn(shell)
    this.#shell = shell
    this.#modes = new TerminalModes()
    const handOn = this.#paced(shell)
    await new Promise<void>((ready) => {
      const patience = setTimeout(ready, longestStart)
      shell.onData((data) => {
        this.#modes.read(data)
        handOn.add(data)
        clearTimeout(patience)
        ready()
      })
      shell.onExit(({ exitCode, signal }) => {
        handOn.add(this.#modes.undone())
        handOn.all()
        leave()
        clearTimeout(patience)
        this.#shell = undefined
        this.#starting = undefined
        // Who is killed has no code, though the system's number for it looks like that of success.
        this.page.onExit(signal ? { signal } : { code: exitCode })
        ready()
      })
    })
  }

  /** Text goes out at once, but no faster than the page can draw it: then the program waits, as it would elsewhere. */
  #paced(shell: IPty) {
    let waiting = ''
    let timer: NodeJS.Timeout | undefined
    const all = () => {
      clearTimeout(timer)
      timer = undefined
      if (!waiting) return
      this.page.onData(waiting)
      this.#past = (this.#past + waiting).slice(-longestPast)
      waiting = ''
      timer = setTimeout(() => {
        all()
        shell.resume()
      }, pace)
    }
    const add = (data: string) => {
      waiting += data
      if (!timer) all()
      else if (waiting.length >= mostCharacters) shell.pause()
    }
    return { add, all }
  }
}

/** What is still unread when the last program leaves a terminal gets lost. So the host stays in it, too, for a while. */
function stayIn(shell: IPty): () => void {
  const { ptsName } = shell as IPty & { ptsName?: string }
  if (!ptsName) return () => {}
  const file = openSync(ptsName, constants.O_RDWR | constants.O_NOCTTY)
  return () => closeSync(file)
}

/** Without what tells of the terminal that the program itself was started in: that would mislead whoever runs in ours. */
function ownEnvironment() {
  const { TMUX, TMUX_PANE, STY, COLUMNS, LINES, TERM_PROGRAM, ...env } = process.env
  return { ...env, COLORTERM: 'truecolor' }
}

/** What the user's own terminal runs. */
function userShell(): string[] {
  if (process.platform === 'win32') return ['powershell.exe', '-NoLogo']
  // One that was uninstalled leaves its name behind.
  const known = [process.env.SHELL, thisUser()?.shell].filter((shell) => shell && existsSync(shell))
  const program = known[0] ?? '/bin/sh'
  // Programs started from macOS's desktop know no search path but the system's; a login shell reads the user's.
  return process.platform === 'darwin' ? [program, '-l'] : [program]
}
