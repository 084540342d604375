import { useShallow } from 'zustand/react/shallow'
import { useDatabaseConnectionStore } from './database-connection-store'

/** The profile of the open connection, if there is one: the same object until something in it changes. */
export const useConnectedProfile = () =>
  useDatabaseConnectionStore(
    useShallow(({ status, activeProfile }) => (status === 'connected' ? activeProfile() : undefined)),
  )
