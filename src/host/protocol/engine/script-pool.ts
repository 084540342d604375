import { availableParallelism, freemem } from 'node:os'
import { ScriptProcess } from './script-process'

// Starting a process takes longer than most scripts do. So some wait, each with a script of ours behind it.

/** The answer on its way out goes first. */
const breathMs = 30
/** So soon after another, a request belongs to a row of them. */
const rowMs = 2000
const sparesForRow = 3
/** Each holds much memory. */
const restMs = 10_000
/** Where ten ran at once, ten may soon do so again: as many as a tenth of the free memory holds. */
const mostSpares = () => Math.min(availableParallelism(), Math.floor(freemem() / 10 / (100 * 2 ** 20)))
/** The other half of the cores belongs to those who wait for a script, and to other programs. */
const mostStarting = Math.max(1, Math.floor(availableParallelism() / 2))

const spares: ScriptProcess[] = []
/** How many spares there should be. */
let wanted = 0
/** How many processes are on their way, also of those that somebody has taken. */
let starting = 0
/** In which scripts of the user's run. */
let busy: ScriptProcess[] = []
let lastTaken = Number.NEGATIVE_INFINITY
let rest: NodeJS.Timeout | undefined

/** A process that no script of the user's has run in. Whoever takes it ends it. */
export function takeScriptProcess(): ScriptProcess {
  busy = busy.filter((process) => !process.hasEnded)
  const isRow = performance.now() - lastTaken < rowMs
  wanted = isRow ? Math.max(sparesForRow, Math.min(busy.length + 1, mostSpares())) : 1
  lastTaken = performance.now()
  setTimeout(fill, breathMs)
  clearTimeout(rest)
  rest = setTimeout(() => {
    wanted = 1
    for (const spare of spares.splice(wanted)) spare.end()
  }, restMs).unref()
  const spare = spares.shift()
  const taken = spare ?? new ScriptProcess()
  if (!spare) void follow(taken, taken.context)
  busy.push(taken)
  return taken
}

/** Somebody writes a script, or has opened a request with one. */
export function expectScripts(): void {
  wanted ||= 1
  fill()
}

function fill(): void {
  while (spares.length < wanted && starting < mostStarting) {
    const spare = new ScriptProcess()
    spares.push(spare)
    void follow(spare, spare.warmUp())
  }
}

async function follow(started: ScriptProcess, ready: Promise<unknown>): Promise<void> {
  starting++
  await ready.catch(() => {})
  starting--
  const place = spares.indexOf(started)
  // Where a spare doesn't start, the next would not either.
  if (place >= 0 && started.hasEnded) spares.splice(place, 1)
  else setTimeout(fill, breathMs)
}
