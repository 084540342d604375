import { readPort } from '../../base/read-number'
import type { DatabaseProfile, ProfileWithPassword } from '../../bridge/services/database'
import { defaultDatabasePort } from '../core/sql/dialects'

/** A connection as the user edits it. */
export interface ConnectionForm
  extends Pick<
    DatabaseProfile,
    'name' | 'dialect' | 'host' | 'tls' | 'trustServerCertificate' | 'caPath' | 'walletLocation'
  > {
  /** That of the saved connection which the form edits. */
  id?: string
  /** As typed; that of the dialect when blank. */
  port: string
  user: string
  database: string
  /** Empty when the form opens: the host hands no password back. */
  password: string
}

/** What a new connection begins with. */
export const connectionFormDefaults: ConnectionForm = {
  name: '',
  dialect: 'mysql',
  host: 'localhost',
  port: '3306',
  user: 'root',
  database: '',
  password: '',
}

export const profileToForm = ({
  port,
  user = '',
  database = '',
  tls = 'auto',
  trustServerCertificate = false,
  caPath = '',
  walletLocation = '',
  ...profile
}: DatabaseProfile): ConnectionForm => ({
  ...profile,
  port: `${port ?? defaultDatabasePort(profile.dialect)}`,
  user,
  database,
  password: '',
  tls,
  trustServerCertificate,
  caPath,
  walletLocation,
})

/** The profile to test or save; its password stays as typed, where a blank one keeps what is stored. */
export function formToProfile(form: ConnectionForm): ProfileWithPassword {
  const { tls = 'auto', trustServerCertificate = false, caPath = '', walletLocation = '' } = form
  return {
    ...form,
    name: form.name.trim() || `${form.dialect}:${form.host}`,
    host: form.host.trim(),
    port: readPort(form.port),
    user: form.user.trim(),
    database: form.database.trim(),
    tls,
    trustServerCertificate,
    caPath,
    walletLocation,
  }
}

/** The text that says what is wrong with the form, if anything. */
export function formProblem({ host, port }: ConnectionForm): string | undefined {
  if (!host.trim()) return 'database.conn.hostRequired'
  // A whole address may hold the password, which is safe in its own field only.
  if (/[\s/@]/.test(host.trim())) return 'database.conn.invalidHost'
  return port.trim() && !readPort(port) ? 'database.conn.invalidPort' : undefined
}
