/*
 * Passes an MCP session to the shared stream response view. The description for the empty state is
 * given only when the transport is stdio; with another transport it stays undefined.
 */
import { useTranslation } from 'react-i18next'
import type { DebugSession } from '../../session/debug-session'
import { useDebugSessionStore } from '../../session/debug-session-store'
import { StreamResponsePane } from '../stream-response-pane'

export function McpResponsePane({ session }: { session: DebugSession }) {
  const { t } = useTranslation()
  const isLocal = useDebugSessionStore(
    session.store,
    ({ protocolConfig }) => protocolConfig.transport === 'stdio',
  )
  return (
    <StreamResponsePane
      session={session}
      protocol="MCP"
      requestType="mcp"
      description={isLocal ? t('debug.stdio.hint') : undefined}
    />
  )
}
