/*
 * Lays out the request side of an MCP session: the shared request view, with a panel for discovery
 * and, when the transport is stdio, the settings of the local program above it. The settings hand
 * back partial changes, which are merged over the store's current protocol config, so fields that
 * were not edited survive.
 */
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { textOf } from '../../../base/record'
import { ProtocolDiscoveryPanel } from '../../discovery-panel/protocol-discovery-panel'
import { SessionRequest } from '../../request-pane/session-request'
import type { DebugSession } from '../../session/debug-session'
import { useDebugSessionStore } from '../../session/debug-session-store'
import { McpStdioSettings } from './mcp-stdio-settings'
import type { KnownPolicy } from './stdio-policy'

export interface McpRequestPaneProps {
  session: DebugSession
  /** What `useStdioPolicy` says. */
  policy: KnownPolicy | undefined
}

export function McpRequestPane({ session, policy }: McpRequestPaneProps) {
  const isLocal = useDebugSessionStore(
    session.store,
    ({ protocolConfig }) => protocolConfig.transport === 'stdio',
  )
  return (
    <SessionRequest
      session={session}
      localProcess={isLocal}
      protocolPanel={
        <>
          {isLocal && <Program session={session} policy={policy} />}
          <ProtocolDiscoveryPanel session={session} />
        </>
      }
    />
  )
}

/** Folded away while the program runs. */
function Program({ session: { store }, policy }: McpRequestPaneProps) {
  const { t } = useTranslation()
  // The selector builds a new object on each run; useShallow returns the previous one while its
  // fields are equal, so unrelated store changes give no new result.
  const { config, setProtocolConfig, connected, running } = useDebugSessionStore(
    store,
    useShallow((state) => ({
      config: state.protocolConfig,
      setProtocolConfig: state.setProtocolConfig,
      connected: state.connected,
      running: state.running,
    })),
  )
  // The key changes with `connected`, so React mounts the element anew and applies `open` again.
  // Between those moments the user can fold or unfold it freely.
  return (
    <details key={String(connected)} open={!connected} className="kr-mcp-program">
      <summary>
        {t('debug.stdio.command')}: {textOf(config.command) || t('debug.stdio.choose')}
      </summary>
      <McpStdioSettings
        config={config}
        onChange={(patch) => setProtocolConfig((current) => ({ ...current, ...patch }))}
        policy={policy}
        disabled={running || connected}
      />
    </details>
  )
}
