import type { StreamEvent } from './stream-event'

/** An event that is known already takes the new one's content and keeps its place. The newest `most` stay. */
export function mergeStreamEvents(
  list: readonly StreamEvent[],
  incoming: readonly StreamEvent[],
  most = 500,
): StreamEvent[] {
  const events = new Map(list.map((event) => [event.id, event]))
  for (const event of incoming) events.set(event.id, event)
  return [...events.values()].slice(Math.max(0, events.size - most))
}
