import { answering } from '../answering'
import type { Host } from '../host'
import { Mocks } from './mocks'

/** Mock servers for the page. They outlive it and end with the program. */
export function serveMock(host: Host): Mocks {
  const mocks = new Mocks(() => host.broadcast('mock:changed', undefined))
  host.onShutdown(() => mocks.stop())

  host.handle('mock:start', ({ spec, ...options }) =>
    answering(async () => ({ mock: await mocks.start(spec, options) })),
  )
  host.handle('mock:list', () => ({ success: true, mocks: mocks.list() }))
  host.handle('mock:stop', ({ mockId }) => answering(async () => void (await mocks.stop(mockId))))
  host.handle('mock:requests', ({ mockId, ...options }) =>
    answering(() => ({ requests: mocks.requests(mockId, options) })),
  )
  return mocks
}
