/*
 * Ties the method menu to an open gRPC session. The choice and the known services are read from
 * the store, and a pick is written back into its protocol config, from where it reaches the menu
 * again.
 */
import { useShallow } from 'zustand/react/shallow'
import { textOf } from '../../../base/record'
import type { GrpcService } from '../../../request/model/discovery-result'
import type { DebugSession } from '../../session/debug-session'
import { useDebugSessionStore } from '../../session/debug-session-store'
import { GrpcMethodMenu } from './grpc-method-menu'

/**
 * One shared array, as `useShallow` compares by identity: a new `[]` on each read would always
 * count as a change.
 */
const noServices: readonly GrpcService[] = []

/** The method of an open gRPC request, for beside its address. */
export function GrpcMethodSlot({ session }: { session: DebugSession }) {
  const { store, discoverReflection, importProto } = session
  // Service and method are made into texts here, as the config may hold any value. The menu is
  // locked from the start of a run until its connection is closed.
  const state = useDebugSessionStore(
    store,
    useShallow(({ discovery, discoveryLoading, protocolConfig, running, connected }) => ({
      services: discovery?.services ?? noServices,
      loading: discoveryLoading,
      service: textOf(protocolConfig.service),
      method: textOf(protocolConfig.method),
      disabled: running || connected,
    })),
  )
  // A pick replaces service, method and call kind together and keeps the other keys, such as
  // `tls`. A method without a kind is stored as 'unary'.
  return (
    <GrpcMethodMenu
      {...state}
      onSelect={(service, { name, kind }) =>
        store
          .getState()
          .setProtocolConfig((config) => ({ ...config, service, method: name, callKind: kind ?? 'unary' }))
      }
      onDiscoverReflection={discoverReflection}
      onImportProto={importProto}
    />
  )
}
