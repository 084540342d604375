import type { RunnerOptions } from '../../bridge/services/protocol'
import type { TransportOptions } from '../../request/model/transport-options'

export type ProxyChoice = NonNullable<TransportOptions['proxy']>

/** How requests leave the machine, with every default in place. */
export interface Transport {
  proxy: ProxyChoice
  strictSSL: boolean
  /** A file with certificates to trust beside the usual ones. */
  caCertPath?: string
  clientCertificates: ClientCertificate[]
  protocolVersion: 'http1' | 'http2' | 'auto'
}

export interface ClientCertificate {
  /** Lower case; "*" stands for every host. */
  host: string
  /** Empty for any. */
  port?: string
  certPath?: string
  keyPath?: string
  /** Wins over the pair. */
  pfxPath?: string
  passphrase?: string
}

export function transportFrom(
  { proxy, tls }: TransportOptions,
  { requester }: RunnerOptions = {},
): Transport {
  return {
    proxy: proxy ?? { mode: 'off' },
    // The request's own switch wins.
    strictSSL: (requester?.strictSSL ?? tls?.strictSSL) !== false,
    ...(tls?.caEnabled && tls.caCertPath && { caCertPath: tls.caCertPath }),
    clientCertificates: (tls?.clientCertificates ?? []) as unknown as ClientCertificate[],
    protocolVersion: requester?.protocolVersion ?? 'http1',
  }
}
