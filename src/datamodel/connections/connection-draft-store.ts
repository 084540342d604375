import { create } from 'zustand'
import type { DatabaseProfile } from '../../bridge/services/database'
import { defaultDatabasePort } from '../core/sql/dialects'
import type { ConnectionForm } from './connection-form'

interface ConnectionDraftStore {
  /** Grows with every request, so that each opens the form once, be it the same as the last. */
  nonce: number
  draft?: ConnectionForm
  /** Hands a connection to the connections manager, which asks the user for the rest. */
  requestDraft: (profile: Pick<DatabaseProfile, 'dialect' | 'host'> & Partial<DatabaseProfile>) => void
  clearDraft: () => void
}

export const useConnectionDraftStore = create<ConnectionDraftStore>()((set) => ({
  nonce: 0,
  requestDraft: ({ name = '', dialect, host, port, user = '', database = '' }) =>
    set(({ nonce }) => ({
      nonce: nonce + 1,
      draft: {
        name,
        dialect,
        host,
        port: `${port && port > 0 ? port : defaultDatabasePort(dialect)}`,
        user,
        database,
        password: '',
      },
    })),
  clearDraft: () => set({ draft: undefined }),
}))
