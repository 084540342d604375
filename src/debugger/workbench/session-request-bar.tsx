import { memo, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { fillBraces } from '../../base/names-in-braces'
import { belongsAt } from '../../documents/credentials/chosen-origins'
import { chooseForAll } from '../../documents/environment/choose-environment'
import { EnvironmentSelect } from '../../documents/environment/environment-select'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { splitUrl } from '../../openapi/server-url'
import { originOf } from '../../request/model/credentials/credential-home'
import { grpcUrl } from '../../request/model/credentials/grpc-url'
import type { EditorVariable } from '../../request/model/editor-variables'
import { isAbsoluteUrl, relativeRequestPath, resolveRequestUrl } from '../../request/model/request-url'
import { serverOf } from '../../request/model/sending/request-server'
import { environmentsFor } from '../../request/model/server-rows'
import { useServerVariables } from '../../request/use-server-variables'
import { EndpointRequestBar, type EndpointRequestBarProps } from '../request-bar/endpoint-request-bar'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { pasteIntoAddress } from './paste-command'

export type BarSettings = Partial<
  Pick<
    EndpointRequestBarProps,
    'urlPrefix' | 'urlSuffix' | 'addressContent' | 'protocols' | 'sendDisabled' | 'sendLabel' | 'stopLabel'
  >
> & {
  /** The address is the request's own, whatever the environment. */
  hideEnvironment?: boolean
}

interface SessionRequestBarProps
  extends BarSettings,
    Pick<EndpointRequestBarProps, 'isDirty' | 'onSave' | 'actions'> {
  session: DebugSession
}

/** The request bar of an open request. Its address is shown as seen from the request's server. */
export function SessionRequestBar({ session, hideEnvironment, ...bar }: SessionRequestBarProps) {
  const { t } = useTranslation()
  const { store, protocol, server } = session
  const isRunning = useDebugSessionStore(store, (state) => state.running)
  const isConnected = useDebugSessionStore(store, (state) => state.connected)
  const method = useDebugSessionStore(store, (state) => state.requestMethod)
  const variables = useServerVariables(session.variableHome())
  const base = hideEnvironment ? undefined : server?.url
  const address = useAddress(session, base, variables)
  const connects = protocol === 'websocket' || protocol === 'mcp'

  return (
    <EndpointRequestBar
      {...bar}
      {...address}
      method={protocol === 'http' || protocol === 'sse' ? method : undefined}
      onMethodChange={store.getState().setRequestMethod}
      urlPrefix={
        <>
          <RequestEnvironment session={session} disabled={isConnected} isForAll={hideEnvironment} />
          {bar.urlPrefix}
        </>
      }
      placeholder={base && t('debug.endpointPathPlaceholder')}
      variables={variables}
      isSending={isRunning || isConnected}
      isPending={isRunning}
      sendLabel={bar.sendLabel ?? t(connects ? 'debug.connect' : 'debug.send')}
      stopLabel={bar.stopLabel ?? t(connects ? 'debug.disconnect' : 'debug.stop')}
      onSend={() => {
        address.onUrlBlur()
        void session.start()
      }}
      onStop={session.stop}
    />
  )
}

/**
 * What is typed stays as it was typed until the field is left, even where the address says the same in other words. An
 * address on another server is the request's own from then on: no environment moves it.
 */
function useAddress(
  session: DebugSession,
  currentBase: string | undefined,
  variables: readonly EditorVariable[],
) {
  const { documentId, store, protocol, takeBack, settleAddress } = session
  const url = useDebugSessionStore(store, (state) => state.url)
  const [typed, setTyped] = useState<{
    text: string
    url: string
    /** Where the typing began. */
    base: string | undefined
    home: string | undefined
    serverOverrideId: string | null
  }>()
  /** The address before its user has begun to type or paste another. */
  const before = useRef<string>(undefined)
  const valueFor = (wanted: string) => variables.findLast(({ name }) => name === wanted)?.value
  const serverIn = (address: string) => {
    const filled = fillBraces(address, valueFor)
    return originOf(protocol === 'grpc' ? grpcUrl(filled, isSecure(store)) : filled)
  }
  const now = typed?.url === url ? typed : undefined
  const base = now ? now.base : currentBase
  return {
    url: now ? now.text : relativeRequestPath(url, base),
    onUrlChange(text: string) {
      before.current ??= url
      const { setUrl, serverOverrideId: chosen } = store.getState()
      if (!base && chosen === '' && (text.startsWith('/') || /^\{\{\s*baseUrl\s*\}\}/.test(text))) {
        // A path alone leads back to the servers that the request has left.
        setTyped(undefined)
        setUrl(text)
        store.setState({ serverOverrideId: null })
        return
      }
      const resolved = resolveRequestUrl(text, base, protocol, valueFor)
      const serverOverrideId = now ? now.serverOverrideId : chosen
      const home = now ? now.home : (base ?? splitUrl(url)?.origin)
      const isElsewhere = isAbsoluteUrl(resolved) && relativeRequestPath(resolved, home) === resolved
      setTyped({ text, url: resolved, base, home, serverOverrideId })
      store.setState({ serverOverrideId: isElsewhere ? '' : serverOverrideId })
      setUrl(resolved)
    },
    onUrlPaste(text: string) {
      before.current ??= url
      return pasteIntoAddress(session, text)
    },
    onUrlUndo: takeBack,
    onUrlBlur() {
      // Only here: half a name would be a server of its own.
      const server = serverIn(store.getState().url)
      if (server && before.current !== undefined && serverIn(before.current) !== server)
        belongsAt(documentId, server)
      before.current = undefined
      setTyped(undefined)
      settleAddress()
    },
  }
}

const isSecure = (store: DebugSession['store']) => store.getState().protocolConfig.tls === true

interface RequestEnvironmentProps {
  session: DebugSession
  disabled: boolean
  /** Only variables are chosen here, since the address is the request's own. */
  isForAll?: boolean | undefined
}

/** Where requests go and whose variables they know: the one that all follow, and another for this request alone. */
const RequestEnvironment = memo(function RequestEnvironment(props: RequestEnvironmentProps) {
  const { session, disabled, isForAll = false } = props
  const { documentId, store, protocol, validServers, server, sendTo } = session
  const variables = useVariablesStore()
  const common = environmentsFor(documentId, variables)
  const isInherited = useDebugSessionStore(store, (state) => state.serverOverrideId === null)
  // An address that was typed may lie elsewhere.
  const serverId = useDebugSessionStore(store, ({ url }) =>
    server && serverOf(url, [server]) ? server.id : '',
  )
  const servers = useMemo(
    () =>
      protocol === 'websocket'
        ? validServers.map((server) => ({ ...server, url: server.url.replace(/^http/i, 'ws') }))
        : validServers,
    [protocol, validServers],
  )
  const chooseCommon = (id: string) => {
    chooseForAll(id)
    if (!isForAll) sendTo(null)
  }
  return (
    <EnvironmentSelect
      common={{ servers: common.servers, value: common.activeServerId, onSelect: chooseCommon }}
      own={isForAll ? undefined : { servers, value: serverId, inherited: isInherited, onSelect: sendTo }}
      disabled={disabled}
    />
  )
})
