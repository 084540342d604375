/*
 * Lets the user choose how a gRPC service is described, start the discovery and see what it found.
 * The choice is kept in the protocol config of the session's store, while importing and asking are
 * left to the session. Loading state and result come back through the same store, which renders
 * this section again.
 */
import { useTranslation } from 'react-i18next'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { isDesktop } from '../../platform/is-desktop'
import { Button } from '../../ui-kit/button'
import { FolderOpen, RefreshCw, Upload } from '../../ui-kit/icons'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { TechnicalDetails } from './technical-details'

interface GrpcDefinitionProps {
  session: DebugSession
  /**
   * Blocks the choice of the source as well as the buttons.
   */
  disabled: boolean
}

/** Where the definition of a gRPC service comes from: the server itself, or .proto files. */
export function GrpcDefinition({ session, disabled }: GrpcDefinitionProps) {
  const { t } = useTranslation()
  // The session's functions do the work. Nothing is awaited here, since progress is read from the
  // store.
  const { store, discover, importProto } = session
  const config = useDebugSessionStore(store, ({ protocolConfig }) => protocolConfig)
  const isLoading = useDebugSessionStore(store, ({ discoveryLoading }) => discoveryLoading)
  const found = useDebugSessionStore(store, ({ discovery }) => discovery)
  // Only an explicit false means files. A config that says nothing about it asks the server.
  const asksServer = config.reflection !== false
  // Anything but a list counts as no files, and its entries are made text before they are shown
  // and used as keys.
  const files = Array.isArray(config.protoPaths) ? config.protoPaths.map(String) : []
  // Importing and discovering need the desktop app. The source can still be switched in a browser,
  // because that changes only the config.
  const cannotAsk = disabled || !isDesktop()
  // Switching copies the rest of the config, so imported paths are still there on the way back to
  // files. The import buttons and the list of paths appear only for files, the discovery button
  // for both. After a discovery its label changes to refreshing, and the number of services is
  // announced as a status, 0 if the result lists none.
  return (
    <section className="kr-discovery-definition" aria-label={t('debug.grpc.serviceDefAria')}>
      <SegmentedControl
        ariaLabel={t('debug.grpc.serviceDefAria')}
        options={[
          { value: 'server', label: t('debug.grpc.serverReflection') },
          { value: 'files', label: t('debug.grpc.protoFiles') },
        ]}
        value={asksServer ? 'server' : 'files'}
        onValueChange={(way) =>
          store.getState().setProtocolConfig((current) => ({ ...current, reflection: way === 'server' }))
        }
        disabled={disabled}
      />
      <p>{t(asksServer ? 'debug.grpc.reflectionDesc' : 'debug.grpc.protoDesc')}</p>
      {!isDesktop() && <DesktopRequiredNotice feature="discovery" />}
      <div className="kr-discovery-actions">
        {!asksServer && (
          <>
            <Button leadingIcon={<Upload />} disabled={cannotAsk} onClick={() => importProto()}>
              {t('debug.grpc.importProto')}
            </Button>
            <Button leadingIcon={<FolderOpen />} disabled={cannotAsk} onClick={() => importProto(true)}>
              {t('debug.grpc.importDirectory')}
            </Button>
          </>
        )}
        <Button
          leadingIcon={<RefreshCw />}
          loading={isLoading}
          disabled={cannotAsk}
          onClick={() => discover()}
        >
          {t(found ? 'debug.grpc.refreshMethods' : 'debug.grpc.discoverMethods')}
        </Button>
      </div>
      {!asksServer && files.length > 0 && (
        <details className="kr-discovery-details">
          <summary>{t('debug.grpc.importedFiles', { count: files.length })}</summary>
          {files.map((path) => (
            <p key={path}>{path}</p>
          ))}
        </details>
      )}
      {found && (
        <p role="status">{t('debug.grpc.servicesAvailable', { count: found.services?.length ?? 0 })}</p>
      )}
      {found?.notes && found.notes.length > 0 && <TechnicalDetails lines={found.notes} />}
    </section>
  )
}
