/*
 * Reads and writes the stored environments as one string, which passes through here unparsed.
 */
import type { Answer } from '../answers'
import { field, operationsOver } from '../invoker'
import type { Line } from '../line'

export interface EnvironmentStorageRequests {
  /** `value` is null only when nothing was ever stored. */
  'environment-storage:read': () => Answer<{ value: string | null }>
  'environment-storage:write': (ask: { value: string }) => Answer
}

export function environmentStorageApi(line: Line) {
  const { invoker } = operationsOver<EnvironmentStorageRequests>(line)
  // Compare what `read` gives with null, not for truthiness: an empty string counts as stored.
  // `write` accepts no null.
  return {
    read: invoker('environment-storage:read'),
    write: invoker('environment-storage:write', field('value')<string>),
  }
}
