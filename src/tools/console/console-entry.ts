import { newId } from '../../base/id'
import { isRecord } from '../../base/record'
import { mostScriptOutput, type ScriptOutput } from '../../request/model/script-report'
import { boundEntry } from './bound-entry'

/** One line of the application's console. */
export interface ConsoleEntry {
  id: string
  at: number
  level: ScriptOutput['level']
  kind: 'script' | 'request-error'
  /** What the script printed, or the one error message. */
  messages: unknown[]
  source?: ConsoleSource
  /** How many older entries have made way for the rest, where this is the first one left. */
  leftOut?: number | undefined
}

/** The request that printed it. */
export interface ConsoleSource {
  label?: string
  method?: string
  /** With its query. */
  path?: string
}

const levels: readonly unknown[] = ['log', 'info', 'debug', 'warn', 'error'] satisfies ScriptOutput['level'][]

/** @param output the console calls of a request's scripts, as the host reports them */
export function consoleEntriesFromScript(
  output: unknown,
  source?: ConsoleSource,
  now = Date.now(),
): ConsoleEntry[] {
  if (!Array.isArray(output)) return []
  return output.map((item: unknown) => {
    const { at, level, messages, leftOut } = (isRecord(item) ? item : {}) as Partial<ScriptOutput>
    return {
      id: newId('console-'),
      at: Number.isFinite(at) ? at! : now,
      level: levels.includes(level) ? level! : 'log',
      kind: 'script',
      messages: Array.isArray(messages) ? messages : [],
      source,
      ...(leftOut && { leftOut }),
    }
  })
}

export const consoleRequestErrorEntry = (message: string, source?: ConsoleSource): ConsoleEntry => ({
  id: newId('console-'),
  at: Date.now(),
  level: 'error',
  kind: 'request-error',
  messages: [message],
  source,
})

/** The newest entries that fit, each cut to a size that a list can hold thousands of. One always fits. */
export function boundConsoleEntries(
  entries: readonly ConsoleEntry[],
  budget = 2 * 1024 * 1024,
): ConsoleEntry[] {
  const kept: ConsoleEntry[] = []
  let left = budget
  for (const entry of entries.slice(-mostScriptOutput).reverse()) {
    const { bounded, size } = boundEntry(entry)
    left -= size
    if (left < 0 && kept.length > 0) break
    kept.push(bounded)
  }
  const oldest = kept.at(-1)
  const gone = entries.slice(0, entries.length - kept.length)
  if (oldest && gone.length > 0) {
    const leftOut = gone.reduce((sum, entry) => sum + 1 + (entry.leftOut ?? 0), oldest.leftOut ?? 0)
    kept[kept.length - 1] = { ...oldest, leftOut }
  }
  return kept.reverse()
}
