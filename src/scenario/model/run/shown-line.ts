import type { Translate } from '../../../request/model/translate'

// The console is written and stored in English: `console-lines.ts` holds the words that are looked for here.

const opening = /^RUNS {2}(.*?)(?: · (\d+) data runs)?$/s
const verdict = /^(PASS|FAIL|CANCELLED) {2}(\d+\/\d+) steps · ([\d.]+s)(?: · (\d+) skipped)?$/
const skipped = /^(\s*○ .*? {2})skipped(.*?)(?: — (.*))?$/s
const stopped = /^Stopped after (?:failed|error|refused) (step|iteration|run) (\d+)$/
const problem = /^ERROR {2}(.*)$/s

const verdicts = { PASS: 'passed', FAIL: 'failed', CANCELLED: 'cancelled' }
const stoppedAfter = { step: 'stopAfterStep', iteration: 'stopAfterIteration', run: 'stopAfterRun' }

const saying =
  (t: Translate): Translate =>
  (key, values) =>
    t(`aiChat.cards.scenario.${key}`, values)

/** A line of the console in the user's language. What nobody here has written stays as it is. */
export function shownLine(text: string, t: Translate): string {
  const say = saying(t)
  let found = opening.exec(text)
  if (found) {
    const [, name, count] = found
    return `${say('consoleRun')}  ${name}${count ? ` · ${say('dataRuns', { count: Number(count) })}` : ''}`
  }
  found = verdict.exec(text)
  if (found) {
    const [, word, counts, time, count] = found
    const status = say(`status.${verdicts[word as keyof typeof verdicts]}`)
    const rest = count ? ` · ${count} ${say('skippedTag')}` : ''
    return `${status}  ${counts} ${say('statSteps')} · ${time}${rest}`
  }
  found = skipped.exec(text)
  if (found) {
    const [, before, label, reason] = found
    return `${before}${say('skippedTag')}${label}${reason ? ` — ${shownReason(reason, t)}` : ''}`
  }
  if (text === 'CANCELLED') return say('runCancelled')
  if (text === 'ERROR  scenario stopped before finishing') return say('runHalted')
  found = problem.exec(text)
  if (found) return `${say('status.error')}  ${found[1]}`
  return text.replace(/^(\s*)▸ /, '$1› ')
}

/** Why a step was not run. */
export function shownReason(reason: string, t: Translate): string {
  const say = saying(t)
  if (reason === 'Skipped by plan') return say('skipByPlan')
  if (reason === 'Scenario cancelled') return say('runCancelled')
  const [, part, index] = stopped.exec(reason) ?? []
  return part ? say(stoppedAfter[part as keyof typeof stoppedAfter], { index }) : reason
}
