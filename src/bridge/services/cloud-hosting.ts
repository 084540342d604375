import type { Answer } from '../answers'
import { type Ask, minutes, operationsOver, same } from '../invoker'
import type { Line } from '../line'

export interface CloudHostingRequests {
  'cloud-hosting:start': (ask: {
    name: string
    text: string
    existing?: string
    action: 'publish' | 'unpublish'
  }) => Answer<{ link?: unknown }>
  'cloud-hosting:cancel': () => Answer
}

export function cloudHostingApi(line: Line) {
  const { invoker } = operationsOver<CloudHostingRequests>(line, minutes(11))
  return {
    start: invoker('cloud-hosting:start', same<Ask<CloudHostingRequests, 'cloud-hosting:start'>>),
    cancel: invoker('cloud-hosting:cancel'),
  }
}
