import { ScriptProcess } from './script-process'

// Starting a process takes longer than most scripts do. So some wait, each with a script of ours behind it: the first
// one loads half of what scripts can use.

const firstScript = {
  listen: 'test' as const,
  script: {
    exec: [
      'pm.environment.set("a", pm.response.json().a)',
      'pm.test("a", () => { pm.response.to.have.status(200); pm.expect(pm.environment.get("a")).to.eql(1) })',
    ],
  },
}
const firstAnswer = {
  response: { code: 200, status: 'OK', header: [], stream: { type: 'Base64', data: btoa('{"a":1}') } },
}

/** The answer on its way out goes first. */
const breathMs = 30
/** So soon after another, a request belongs to a row of them. */
const rowMs = 2000
const mostSpares = 3
/** Each holds much memory. */
const restMs = 60_000

const spares: ScriptProcess[] = []
let lastTaken = Number.NEGATIVE_INFINITY
let rest: NodeJS.Timeout | undefined
let isFilling = false

/** A process that no script of the user's has run in. Whoever takes it ends it. */
export function takeScriptProcess(): ScriptProcess {
  const isRow = performance.now() - lastTaken < rowMs
  lastTaken = performance.now()
  setTimeout(() => void fill(isRow ? mostSpares : 1), breathMs)
  clearTimeout(rest)
  rest = setTimeout(() => {
    for (const spare of spares.splice(1)) spare.end()
  }, restMs).unref()
  return spares.shift() ?? new ScriptProcess()
}

/** One after the other: together they would take the time of those who wait for a script. */
async function fill(wanted: number): Promise<void> {
  if (isFilling) return
  isFilling = true
  while (spares.length < wanted) {
    const spare = new ScriptProcess()
    spares.push(spare)
    await spare.execute(firstScript, { context: firstAnswer }, new AbortController().signal).catch(() => {})
    // Somebody may have taken it half ready, and ended it.
    const place = spares.indexOf(spare)
    if (place < 0 || !spare.hasEnded) continue
    spares.splice(place, 1)
    break
  }
  isFilling = false
}
