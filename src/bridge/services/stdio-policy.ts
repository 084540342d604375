import type { Answer } from '../answers'
import { operationsOver } from '../invoker'
import type { Line } from '../line'

/** Which local programs the host starts for a request. Nothing is allowed until the user says so. */
export interface StdioPolicy {
  enabled: boolean
  allowCommands: string[]
  /** Names of variables that a request may set. */
  allowEnv: string[]
  /** Folders in which, and below which, a program may start. */
  allowCwdRoots: string[]
}

export interface StdioPolicyRequests {
  /** `path` is the file in which the user changes it. */
  'mcp:stdio-policy': () => Answer<StdioPolicy & { path: string }>
}

export function stdioPolicyApi(line: Line) {
  const { invoker } = operationsOver<StdioPolicyRequests>(line)
  return { get: invoker('mcp:stdio-policy') }
}
