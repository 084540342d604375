/*
 * Turns a saved connection profile into the login that the drivers take. It fills in defaults,
 * demands encryption for any host but this machine, and reads the certificates to check the server
 * against.
 */
import { readFile } from 'node:fs/promises'
import { isIP } from 'node:net'
import { rootCertificates } from 'node:tls'
import { errorText } from '../../base/error-text'
import type { ProfileWithPassword } from '../../bridge/services/database'
import { defaultDatabasePort } from '../../datamodel/core/sql/dialects'
import { systemCertificates } from '../network/system-certificates'
import { transportFrom } from '../network/transport'
import { storedTransport } from '../settings/stored-transport'
import type { Login } from './drivers/driver'

/** @param folder of the user's data, whose settings may name a certificate that counts everywhere */
export async function loginFor(profile: ProfileWithPassword, folder: string): Promise<Login> {
  // Only missing fields get these defaults. The port is tested with `||` below, so a 0 also
  // becomes the usual port of the dialect.
  const { dialect, host, port, user = '', password = '', database = '', caPath, walletLocation } = profile
  return {
    host,
    port: port || defaultDatabasePort(dialect),
    user,
    password,
    database,
    isEncrypted: profile.tls === 'required' || !isThisMachine(host),
    trustServerCertificate: profile.trustServerCertificate === true,
    ca: caPath ? await readCertificate(caPath) : await usualCertificates(folder),
    walletLocation,
  }
}

/**
 * `isIP` must confirm the address, since a name such as `127.example` also starts with `127.`.
 */
const isThisMachine = (host: string): boolean =>
  host.toLowerCase() === 'localhost' || host === '::1' || (isIP(host) === 4 && host.startsWith('127.'))

/**
 * Used only if the profile names no certificate file. In Node a given `ca` list replaces the
 * built-in authorities, so they are listed here together with those of the system and of the
 * settings.
 */
async function usualCertificates(folder: string): Promise<string> {
  const { caCertPath } = transportFrom(await storedTransport(folder))
  const added = caCertPath ? [await readCertificate(caCertPath)] : []
  return [...rootCertificates, ...(await systemCertificates()), ...added].join('\n')
}

const readCertificate = (path: string): Promise<string> =>
  readFile(path, 'utf8').catch((error: unknown) => {
    throw new Error(`The certificate file could not be read: ${errorText(error)}`)
  })
