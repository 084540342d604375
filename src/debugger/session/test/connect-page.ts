/*
 * Joins a page under test to a host within the same process and puts the resulting services where
 * page code looks for them, as globals. Requests get a number under which their promise waits
 * until an answer or failure with that number comes back; events carry a channel name instead and
 * go to its listeners.
 */
import { onTestFinished, vi } from 'vitest'
import type { ToWindow } from '../../../bridge/line'
import { createServices, type WindowFacts } from '../../../bridge/services'
import type { Host } from '../../../host/host'

/** Gives the page the services of a true host. What travels is written out and read, as between two processes. */
export function connectPage(host: Host): void {
  const waiting = new Map<number, { resolve(answer: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  // Going through JSON loses undefined fields, functions and shared references, so a test cannot
  // lean on something that would not survive the trip.
  const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value))
  const connection = host.connect((sent) => {
    const message = copy(sent) as ToWindow
    if ('event' in message) for (const hear of listeners.get(message.event) ?? []) hear(message.payload)
    else if ('failure' in message) waiting.get(message.id)?.reject(new Error(message.failure))
    else waiting.get(message.id)?.resolve(message.answer)
  })
  const services = createServices(
    {
      request: (channel, payload) =>
        new Promise((resolve, reject) => {
          // Entries are never removed from the map, so its size plus one is always a fresh number.
          const id = waiting.size + 1
          waiting.set(id, { resolve, reject })
          void connection.receive(copy({ id, channel, payload }))
        }),
      notify: () => {},
      listen(channel, hear) {
        const group = listeners.get(channel) ?? new Set()
        listeners.set(channel, group.add(hear))
        return () => group.delete(hear)
      },
    },
    {} as WindowFacts,
  )
  const { protocolApi, sessionApi, a2aApi } = services
  for (const [name, service] of Object.entries({ protocolApi, sessionApi, a2aApi }))
    vi.stubGlobal(name, service)
  // The page leaves first, then the host settles and shuts down. The globals go last, so they are
  // still there for whatever finishes until then.
  onTestFinished(async () => {
    connection.leave()
    await host.settle()
    await host.shutdown()
    vi.unstubAllGlobals()
  })
}
