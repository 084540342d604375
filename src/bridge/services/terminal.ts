import { field, operationsOver, same } from '../invoker'
import type { Line } from '../line'

export interface TerminalStart {
  started: boolean
  error?: string
}

export interface TerminalRequests {
  /** A new screen shows what the shell has said before. */
  'terminal:start': (ask: { cwd?: string; isNewScreen?: boolean }) => TerminalStart
  'terminal:write': (ask: { data: string }) => void
  /** Has the shell run a command, unless a program that runs in it would get the text. Answers that program. */
  'terminal:run': (ask: { command: string }) => { busyWith?: string }
  'terminal:resize': (ask: { cols: number; rows: number }) => void
  'terminal:restart': (ask: { cwd?: string }) => TerminalStart
  /** Where the program lies that tests a document from a command line. */
  'terminal:test-program': () => string
}

export interface TerminalEvents {
  'terminal:data': { data: string }
  'terminal:exit': { code?: number; signal?: string | number }
}

export function terminalApi(line: Line) {
  const { invoker, subscriber } = operationsOver<TerminalRequests, TerminalEvents>(line)
  return {
    start: invoker('terminal:start', same<{ cwd?: string; isNewScreen?: boolean }>),
    write: invoker('terminal:write', field('data')<string>),
    run: invoker('terminal:run', field('command')<string>),
    resize: invoker('terminal:resize', (cols: number, rows: number) => ({ cols, rows })),
    restart: invoker('terminal:restart', same<{ cwd?: string }>),
    testProgram: invoker('terminal:test-program'),
    onData: subscriber('terminal:data'),
    onExit: subscriber('terminal:exit'),
  }
}
