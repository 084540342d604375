import type { DatabaseProfile } from '../../bridge/services/database'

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
