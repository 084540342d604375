import { credentialsOf } from '../../../openapi/secrets/secrets-of-exchange'
import { rememberSecrets } from '../../../platform/secrets-of-page'
import type { DebugSessionStore } from '../debug-session-store'
import { cutPayload } from '../model/cut-payload'
import { mergeStreamEvents } from '../model/merge-stream-events'
import type { StreamEvent } from '../model/stream-event'

/** What arrives goes into the store once per frame, however much it is. */
export interface EventQueue {
  push: (event: Partial<StreamEvent> & Pick<StreamEvent, 'data'>) => void
  /** Forgets what has not reached the store. */
  drop: () => void
}

/** Whoever connects is let in at the beginning, if at all. */
const mostRead = 50

let count = 0

export function createEventQueue(store: DebugSessionStore): EventQueue {
  let waiting: StreamEvent[] = []
  let frame: number | undefined
  let skipped = 0

  const flush = () => {
    frame = undefined
    const events = waiting
    waiting = []
    const { settings, state, messages, forgottenMessages } = store.getState()
    for (const { data, direction } of events.slice(0, Math.max(0, mostRead - messages.length))) {
      const body = typeof data === 'string' ? data : JSON.stringify(data)
      const message = { headers: {}, body }
      rememberSecrets(direction === 'out' ? credentialsOf(message, null) : credentialsOf(null, message))
    }
    // A request that streams its answer says nothing else before its end.
    if (state === 'Connecting' && events.some(({ direction }) => direction === 'in')) {
      store.setState({ state: 'Connected' })
    }
    const merged = mergeStreamEvents(messages, events, settings.maxEvents)
    const count = new Set([...messages, ...events].map(({ id }) => id)).size
    store.setState({
      messages: merged,
      forgottenMessages: forgottenMessages + skipped + count - merged.length,
    })
    skipped = 0
  }

  return {
    push({ data, ...event }) {
      waiting.push({
        id: `event-${++count}`,
        at: Date.now(),
        direction: 'in',
        kind: 'message',
        ...event,
        data: cutPayload(data),
      })
      const spare = waiting.length - store.getState().settings.maxEvents
      if (spare > 0) skipped += waiting.splice(0, spare).length
      frame ??= requestAnimationFrame(flush)
    },
    drop() {
      if (frame !== undefined) cancelAnimationFrame(frame)
      frame = undefined
      waiting = []
      skipped = 0
    },
  }
}
