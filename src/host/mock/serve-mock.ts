/*
 * Connects the page's mock requests to one keeper, which is opened once per call and shared by all
 * handlers. Changes flow the other way, as a broadcast without content, so a page has to ask again
 * for the list or the requests.
 */
import { answering } from '../answering'
import type { Host } from '../host'
import type { MockKeeper } from './mock-line'
import { MockProcess } from './mock-process'

/** Mock servers for the page. They outlive it and end with the program. */
export function serveMock(
  host: Host,
  open: (onChanged: () => void) => MockKeeper = (onChanged) => new MockProcess(onChanged),
): MockKeeper {
  const mocks = open(() => host.broadcast('mock:changed', undefined))
  // Tied to shutdown and not to a page's leaving; without an id it stops all.
  host.onShutdown(() => mocks.stop())

  host.handle('mock:start', ({ spec, ...options }) =>
    answering(async () => ({ mock: await mocks.start(spec, options) })),
  )
  host.handle('mock:update', ({ documentId, spec }) =>
    answering(async () => void (await mocks.update(documentId, spec))),
  )
  host.handle('mock:list', () => answering(async () => ({ mocks: await mocks.list() })))
  host.handle('mock:stop', ({ mockId }) => answering(async () => void (await mocks.stop(mockId))))
  host.handle('mock:requests', ({ mockId, ...options }) =>
    answering(async () => ({ requests: await mocks.requests(mockId, options) })),
  )
  return mocks
}
