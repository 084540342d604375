/*
 * Fills the common request editors with what gRPC needs: discovery, the messages to send, the
 * actions of an open call and the TLS switch. All of these read the same session store. Its
 * `running`, `connected` and `sending` flags decide what can be edited or pressed, and the
 * session's `duplexGrpc` tells whether messages may still be written during a call.
 */
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import {
  SettingsCard,
  SettingsRow,
  SettingsSectionLabel,
  SettingsToggle,
} from '../../../platform/settings/forms/settings-controls'
import { Button } from '../../../ui-kit/button'
import { ProtocolDiscoveryPanel } from '../../discovery-panel/protocol-discovery-panel'
import { SessionRequest } from '../../request-pane/session-request'
import type { DebugSession } from '../../session/debug-session'
import { useDebugSessionStore } from '../../session/debug-session-store'
import { SessionMessages } from '../session-messages'

export const GrpcRequestPane = ({ session }: { session: DebugSession }) => (
  <SessionRequest
    session={session}
    protocolPanel={<ProtocolDiscoveryPanel session={session} />}
    bodyPanel={<Messages session={session} />}
    messageActions={<MessageActions session={session} />}
    settingsPanel={<TlsSetting session={session} />}
  />
)

function Messages({ session: { store, duplexGrpc } }: { session: DebugSession }) {
  // In a duplex call the message stays editable between sends and is locked only during one. In
  // any other call it is locked for as long as the call runs or is connected.
  const isBusy = useDebugSessionStore(
    store,
    ({ running, connected, sending }) => sending || (!duplexGrpc && (running || connected)),
  )
  return <SessionMessages store={store} readOnly={isBusy} fixedType="json" />
}

/** Of an open call. */
function MessageActions({ session }: { session: DebugSession }) {
  const { t } = useTranslation()
  const { store, duplexGrpc, serverStreamingGrpc, sendMessage, finishStream, stop } = session
  const { connected, sending } = useDebugSessionStore(
    store,
    useShallow((state) => ({ connected: state.connected, sending: state.sending })),
  )
  // A run that is not connected yet has no actions here.
  if (!connected) return null
  // Without duplex there is nothing more to send, so the one action is to stop; only its label
  // depends on server streaming.
  if (!duplexGrpc) {
    return (
      <Button size="xs" onClick={stop}>
        {t(serverStreamingGrpc ? 'debug.grpc.cancelStream' : 'common.cancel')}
      </Button>
    )
  }
  // Both wait for a message that is still being sent, so the sending side cannot be finished in
  // the middle of it.
  return (
    <>
      <Button size="xs" disabled={sending} onClick={finishStream}>
        {t('debug.grpc.finishSending')}
      </Button>
      <Button variant="primary" size="xs" disabled={sending} onClick={sendMessage}>
        {t('debug.sendMessage')}
      </Button>
    </>
  )
}

function TlsSetting({ session: { store } }: { session: DebugSession }) {
  const { t } = useTranslation()
  // Only a real `true` switches it on; a missing value or the text 'true' shows as off.
  const isSecure = useDebugSessionStore(store, ({ protocolConfig }) => protocolConfig.tls === true)
  // The switch is locked while a call is on, and a change is merged so that the chosen method
  // stays.
  const isBusy = useDebugSessionStore(store, ({ running, connected }) => running || connected)
  return (
    <>
      <SettingsSectionLabel>{t('debug.grpc.transportSection')}</SettingsSectionLabel>
      <SettingsCard>
        <SettingsRow label="TLS" description={t('debug.grpc.tlsDescription')}>
          <SettingsToggle
            label="TLS"
            checked={isSecure}
            disabled={isBusy}
            onChange={(tls) => store.getState().setProtocolConfig((config) => ({ ...config, tls }))}
          />
        </SettingsRow>
      </SettingsCard>
    </>
  )
}
