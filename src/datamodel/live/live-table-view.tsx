/*
 * Puts the sections of a live table behind a database connection. Where databases are available,
 * the view loads the saved connections when it mounts and connects to the active one; once a
 * profile is connected its dialect goes to the sections, and until then an empty state offers a
 * new connection. The connection itself lives in the shared store, while the open dialogs are
 * state of this view.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { Database, Plus } from '../../ui-kit/icons'
import { ConnectionBar } from '../connections/connection-bar'
import { ConnectionDialog } from '../connections/connection-dialog'
import { type ConnectionForm, connectionFormDefaults, profileToForm } from '../connections/connection-form'
import { ConnectionNotice } from '../connections/connection-notice'
import { ConnectionsManagerDialog } from '../connections/connections-manager-dialog'
import { isDatabaseAvailable } from '../connections/database-api'
import { useDatabaseConnectionStore } from '../connections/database-connection-store'
import { databaseErrorMessage } from '../connections/database-error-message'
import { useConnectedProfile } from '../connections/use-connected-profile'
import { LiveTableSections, type LiveTableSectionsProps } from './live-table-sections'
import './live-table.css'

type LiveTableViewProps = Omit<LiveTableSectionsProps, 'dialect'>

/** An entity beside its table in a real database, which is only read. */
export const LiveTableView = (props: LiveTableViewProps) => (
  <div className="kr-live-table">
    {isDatabaseAvailable() ? <LiveView {...props} /> : <DesktopRequiredNotice feature="database" />}
  </div>
)

/**
 * Kept apart from LiveTableView so that its hooks, which load connections and connect, run only
 * where a database is available.
 */
function LiveView(props: LiveTableViewProps) {
  const { t } = useTranslation()
  const connected = useConnectedProfile()
  const isConnecting = useDatabaseConnectionStore(({ status }) => status === 'connecting')
  useConnections()
  // Doubles as the switch of the dialog: undefined means closed, and a value is what the fields
  // start with. New and edited connections thus share one dialog.
  const [form, editForm] = useState<ConnectionForm>()
  const [isManaging, setManaging] = useState(false)
  // Read without subscribing, since these are functions to call later. activeProfile is called at
  // the click on edit, so the form gets the profile of that moment.
  const { activeProfile, connect } = useDatabaseConnectionStore.getState()
  // The place where focus goes after saving if the button that had it is gone.
  const choice = useRef<HTMLSelectElement>(null)
  const openNew = () => editForm(connectionFormDefaults)
  return (
    <>
      <ConnectionBar
        ref={choice}
        onNew={openNew}
        onEdit={() => editForm(profileToForm(activeProfile()!))}
        onManage={() => setManaging(true)}
      />
      <ConnectionNotice />
      {connected ? (
        <LiveTableSections {...props} dialect={connected.dialect} />
      ) : (
        <EmptyState
          icon={<Database />}
          title={t(isConnecting ? 'database.live.connectingTitle' : 'database.live.notConnectedTitle')}
          description={t('database.live.notConnectedDesc')}
          action={
            <Button leadingIcon={<Plus />} onClick={openNew}>
              {t('database.newConnection')}
            </Button>
          }
        />
      )}
      {form && (
        <ConnectionDialog
          initial={form}
          onClose={() => editForm(undefined)}
          onSaved={async (id) => {
            // The wait has to come before the look at the focus. Connecting replaces the empty
            // state, and its button with it, and only then does the browser let focus fall back to
            // the body.
            await connect(id)
            // The button that opened the form may be gone.
            if (document.activeElement === document.body) choice.current?.focus()
          }}
        />
      )}
      {isManaging && <ConnectionsManagerDialog onClose={() => setManaging(false)} />}
    </>
  )
}

/** Reads the list of connections, and returns to that of the last time. One that failed waits for the user. */
function useConnections() {
  // Runs once for each mount. A failure becomes a message in the store instead of an unhandled
  // rejection.
  useEffect(() => {
    const { hydrate } = useDatabaseConnectionStore.getState()
    hydrate().catch((error) => useDatabaseConnectionStore.setState({ error: databaseErrorMessage(error) }))
  }, [])
  const activeProfileId = useDatabaseConnectionStore((state) => state.activeProfileId)
  // Runs on mount and when the active id changes. The status is read inside and is no dependency,
  // so a connection that ends or fails does not by itself set off another attempt. A null id means
  // that there is nothing to connect to, and any status but idle is left alone.
  useEffect(() => {
    const { status, connect } = useDatabaseConnectionStore.getState()
    if (activeProfileId !== null && status === 'idle') void connect()
  }, [activeProfileId])
}
