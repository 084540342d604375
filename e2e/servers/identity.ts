import { join } from 'node:path'

/** The files with which a server proves who it is. */
export interface ServerIdentity {
  key: string
  certificate: string
}

const fixture = (name: string) => join(import.meta.dirname, '../../src/host/protocol/fixtures', name)

/** Signed by itself, for "localhost" and 127.0.0.1. */
export const selfSigned: ServerIdentity = { key: fixture('key.pem'), certificate: fixture('certificate.pem') }
