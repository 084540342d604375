import type { SecureContext } from 'node:tls'
import type { Outgoing } from './outgoing'
import type { Way } from './way'

/** Open lines, to be used again by requests that go the same way. */
export class Connections {
  readonly #pools = new Map<SecureContext | undefined, Map<string, object>>()

  constructor(private readonly limit: { maxSockets?: number } = {}) {}

  /** What the library that sends takes for all there is: it tells neither proxies nor certificates apart. */
  poolFor({ url }: Outgoing, { secure, proxy }: Way): object {
    const alike = this.#pools.get(secure.secureContext) ?? new Map<string, object>()
    this.#pools.set(secure.secureContext, alike)
    const name = proxy ? `${proxy.href} ${new URL(url).origin}` : ''
    const pool = alike.get(name) ?? { ...this.limit }
    alike.set(name, pool)
    return pool
  }

  close(): void {
    const pools = [...this.#pools.values()].flatMap((alike) => [...alike.values()])
    for (const agent of pools.flatMap((pool) => Object.values(pool)))
      if (typeof agent === 'object') agent.destroy?.()
  }
}
