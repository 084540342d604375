import { readFile } from 'node:fs/promises'
import { isIP } from 'node:net'
import { errorText } from '../../base/error-text'
import type { ProfileWithPassword } from '../../bridge/services/database'
import { defaultDatabasePort } from '../../datamodel/core/sql/dialects'
import type { Login } from './drivers/driver'

export async function loginFor(profile: ProfileWithPassword): Promise<Login> {
  const { dialect, host, port, user = '', password = '', database = '', caPath, walletLocation } = profile
  return {
    host,
    port: port || defaultDatabasePort(dialect),
    user,
    password,
    database,
    isEncrypted: profile.tls === 'required' || !isThisMachine(host),
    trustServerCertificate: profile.trustServerCertificate === true,
    ca: caPath ? await readCertificate(caPath) : undefined,
    walletLocation,
  }
}

const isThisMachine = (host: string): boolean =>
  host.toLowerCase() === 'localhost' || host === '::1' || (isIP(host) === 4 && host.startsWith('127.'))

const readCertificate = (path: string): Promise<string> =>
  readFile(path, 'utf8').catch((error: unknown) => {
    throw new Error(`The certificate file could not be read: ${errorText(error)}`)
  })
