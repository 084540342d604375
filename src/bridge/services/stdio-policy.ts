import type { Answer } from '../answers'
import { operationsOver } from '../invoker'
import type { Line } from '../line'

export interface StdioPolicyRequests {
  'mcp:stdio-policy': () => Answer<{
    enabled: boolean
    allowCommands: string[]
    allowEnv: string[]
    allowCwdRoots: string[]
  }>
}

export function stdioPolicyApi(line: Line) {
  const { invoker } = operationsOver<StdioPolicyRequests>(line)
  return { get: invoker('mcp:stdio-policy') }
}
