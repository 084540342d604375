import type { Routed, TransportOptions } from '../../request/model/transport-options'
import { readSettings } from './serve-settings'

/** How the user's settings let requests leave the machine: behind a proxy nothing else gets out. */
export async function storedTransport(folder: string): Promise<TransportOptions> {
  const { proxy, tls, strictSSL } = ((await readSettings(folder)) ?? {}) as TransportOptions & {
    strictSSL?: boolean
  }
  return { proxy, tls: { ...tls, strictSSL } }
}

export const routed = async <Options>(options: Options, folder: string): Promise<Routed<Options>> => ({
  ...options,
  network: await storedTransport(folder),
})
