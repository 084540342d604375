/*
 * Holds servers and variables for the page and stores them, with the host where the window offers
 * one and in `localStorage` otherwise. A change passes through `partialize`, which leaves out
 * local variables, and then `setItem`, which writes only what differs from the last record. A
 * subscriber keeps an environment's address and its base URL variable together. On a host nothing
 * is read until `rehydrate` is called.
 */
import { create } from 'zustand'
import { type PersistStorage, persist, type StorageValue } from 'zustand/middleware'
import { flushEdits } from '../../base/held-edits'
import { onFarewell } from '../../platform/last-writes'
import { keepsSecrets } from '../../platform/secrets-of-page'
import { secretValues } from '../../request/model/secret-variables'
import {
  type EnvironmentProfile,
  type ScriptScopes,
  type Variable,
  withScriptScopes,
} from '../../request/model/variables'
import { namesSigningIn } from '../requests/auth-storage'
import { browserEnvironmentStorage, hostEnvironmentStorage, withoutSecrets } from './environment-storage'
import { withOneBaseUrl } from './one-base-url'

export interface VariablesState {
  servers: EnvironmentProfile[]
  /** Empty for none. */
  activeServerId: string
  /** Of all scopes, in the order of their making. */
  variables: Variable[]
}

export interface VariablesStore extends VariablesState {
  setServers: (servers: EnvironmentProfile[]) => void
  setActiveServerId: (id: string) => void
  setVariables: (variables: Variable[]) => void
  /** Takes over what a request's scripts changed in the variables that they saw. */
  applyScriptScopes: (
    report: ScriptScopes,
    seen: readonly Variable[],
    serverId?: string,
    documentId?: string,
  ) => void
}

/**
 * Settled once, while the module is evaluated, so the host's interface has to be on the window by
 * then.
 */
const hostApi = globalThis.window?.environmentStorageApi
const onHost = hostApi && hostEnvironmentStorage(hostApi)
const text = onHost?.storage ?? browserEnvironmentStorage

let lastList: { variables: Variable[]; stored: Variable[] } | undefined
/** Local variables are never stored. The list stays the same while its source does. */
function storedVariables(variables: Variable[]): Variable[] {
  // Compared by identity, so a list must be replaced and never changed in place. Filtering anew
  // each time would give a new list after every `set`, and `setItem` would write although nothing
  // has changed.
  if (lastList?.variables !== variables) {
    const lasting = variables.filter(({ scope }) => scope !== 'local')
    lastList = { variables, stored: onHost ? lasting : withoutSecrets(lasting) }
  }
  return lastList.stored
}

let lastWritten: VariablesState | undefined
const storage: PersistStorage<VariablesState> = {
  getItem(key) {
    const parse = (stored: string | null) =>
      stored === null ? null : (JSON.parse(stored) as StorageValue<VariablesState>)
    const stored = text.getItem(key)
    // Only the host answers with a promise. The browser's text is passed on at once, so the store
    // is filled while it is being made.
    return stored instanceof Promise ? stored.then(parse) : parse(stored as string | null)
  },
  setItem(key, record) {
    const { servers, activeServerId, variables } = record.state
    // The parts are compared one by one, because `partialize` makes a new object each time.
    const unchanged =
      lastWritten?.servers === servers &&
      lastWritten.activeServerId === activeServerId &&
      lastWritten.variables === variables
    if (unchanged) return
    lastWritten = record.state
    void text.setItem(key, JSON.stringify(record))
  },
  removeItem: (key) => text.removeItem(key),
}

/** On the desktop the application's entry reads the stored state (`persist.rehydrate()`) before the first screen. */
export const useVariablesStore = create<VariablesStore>()(
  persist(
    (set) => ({
      servers: [],
      activeServerId: '',
      variables: [],
      setServers: (servers) => set({ servers }),
      setActiveServerId: (activeServerId) => set({ activeServerId }),
      setVariables: (variables) => set({ variables }),
      // Starts from the variables as they are now, which may differ from those in `seen` if
      // somebody has edited them while the scripts ran.
      applyScriptScopes: (report, seen, ...homes) =>
        set(({ variables }) => ({ variables: withScriptScopes(variables, report, seen, ...homes) })),
    }),
    {
      name: 'korrindal.request.variables.v1',
      storage,
      partialize: ({ servers, activeServerId, variables }) => ({
        servers,
        activeServerId,
        variables: storedVariables(variables),
      }),
      skipHydration: onHost !== undefined,
    },
  ),
)

useVariablesStore.subscribe((state, before) => {
  const change = withOneBaseUrl(state, before)
  if (change) useVariablesStore.setState(change)
})

/** Rejects when the latest changes are not on the disk. */
export const flushEnvironmentStorage = async (): Promise<void> => {
  // Comes first, so that changes which this brings into the store are part of the flush below.
  flushEdits()
  // In a browser tab there is no queue to wait for, since `setItem` writes at once.
  await onHost?.flush()
}
onFarewell(flushEnvironmentStorage)

// Handed over as a function, so each call works from the variables of that moment.
keepsSecrets(() => secretValues(useVariablesStore.getState().variables, namesSigningIn()))
