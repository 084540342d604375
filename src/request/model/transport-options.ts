import type { JsonObject } from '../../base/record'

/** How a request leaves the machine. */
export interface TransportOptions {
  proxy?: {
    mode: 'off' | 'system' | 'custom'
    url?: string
    username?: string
    password?: string
    /** One host per line; commas separate too. */
    bypass?: string
  }
  tls?: {
    strictSSL?: boolean
    caEnabled?: boolean
    caCertPath?: string
    clientCertificates?: JsonObject[]
  }
}

/** What somebody asks for, with the way out of this machine that the user's settings prescribe. */
export type Routed<Options> = Options & { network: TransportOptions }
