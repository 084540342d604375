import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { DatabaseProfile } from '../../bridge/services/database'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { Database, Pencil, Plus, Trash2 } from '../../ui-kit/icons'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { useReturnFocus } from '../../ui-kit/use-return-focus'
import { ConnectionDialog } from './connection-dialog'
import { type ConnectionForm, connectionFormDefaults, profileToForm } from './connection-form'
import { isDatabaseAvailable } from './database-api'
import { useDatabaseConnectionStore } from './database-connection-store'
import { databaseErrorMessage } from './database-error-message'
import './connections.css'

interface ConnectionsManagerDialogProps {
  /** A connection that somebody has prepared; each `nonce` opens the form once. */
  autoCreate?: { nonce: number; form: ConnectionForm }
  onDraftHandled?: () => void
  onClose: () => void
}

interface OpenForm {
  initial: ConnectionForm
  /** Of the draft that it came from. */
  nonce?: number
}

/** The saved connections. Mounted while open. */
export function ConnectionsManagerDialog({
  autoCreate,
  onDraftHandled,
  onClose,
}: ConnectionsManagerDialogProps) {
  const { t } = useTranslation()
  const { profiles, error, hydrate, connect } = useDatabaseConnectionStore()
  const [ownError, setOwnError] = useState('')
  const [form, setForm] = useState<OpenForm>()
  const [handledNonce, setHandledNonce] = useState(0)
  const [isRead, setIsRead] = useState(false)
  const isAvailable = isDatabaseAvailable()
  const message = ownError || error
  useReturnFocus()

  useEffect(() => {
    hydrate()
      .catch((reason: unknown) => setOwnError(databaseErrorMessage(reason)))
      .finally(() => setIsRead(true))
  }, [hydrate])

  const content = useRef<HTMLDivElement>(null)
  // It may have been on a connection that is no longer there.
  useEffect(() => {
    if (document.activeElement === document.body) content.current?.focus()
  }, [profiles])

  if (autoCreate && autoCreate.nonce !== handledNonce && isAvailable) {
    setHandledNonce(autoCreate.nonce)
    setForm({ initial: { ...autoCreate.form, password: '' }, nonce: autoCreate.nonce })
  }

  const newConnection = (
    <Button
      variant="primary"
      leadingIcon={<Plus />}
      onClick={() => setForm({ initial: connectionFormDefaults })}
    >
      {t('database.newConnection')}
    </Button>
  )
  if (form)
    return (
      <ConnectionDialog
        key={form.nonce}
        initial={form.initial}
        onClose={() => {
          setForm(undefined)
          if (form.nonce !== undefined) onDraftHandled?.()
        }}
        onSaved={(id) => void connect(id)}
      />
    )
  // It takes a moment that nobody sees, and then the focus begins on what is there.
  if (!isRead) return null
  return (
    <Modal
      open
      onClose={onClose}
      size="lg"
      title={t('database.manager.title')}
      description={isAvailable && t('database.manager.desc')}
      footer={
        isAvailable && (
          <>
            <Button onClick={onClose}>{t('common.close')}</Button>
            {newConnection}
          </>
        )
      }
    >
      {!isAvailable ? (
        <DesktopRequiredNotice feature="database" />
      ) : (
        <div ref={content} className="kr-connections" tabIndex={-1}>
          {message && <Notice variant="danger">{message}</Notice>}
          {profiles.length > 0 ? (
            <ConnectionList
              profiles={profiles}
              onEdit={(profile) => setForm({ initial: profileToForm(profile) })}
              onError={setOwnError}
            />
          ) : (
            // Connections that could not be read are not missing.
            !message && (
              <EmptyState
                icon={<Database />}
                title={t('database.manager.emptyTitle')}
                description={t('database.manager.emptyDesc')}
                action={newConnection}
              />
            )
          )}
        </div>
      )}
    </Modal>
  )
}

interface ConnectionListProps {
  profiles: readonly DatabaseProfile[]
  onEdit: (profile: DatabaseProfile) => void
  /** Empty when the last one no longer holds. */
  onError: (message: string) => void
}

function ConnectionList({ profiles, onEdit, onError }: ConnectionListProps) {
  const { t } = useTranslation()
  const { activeProfileId, status, connect, disconnect, deleteProfile } = useDatabaseConnectionStore()
  /** The one that a second click deletes; another object with each first click. */
  const [armed, setArmed] = useState<{ id: string }>()
  useEffect(() => {
    if (!armed) return
    const timer = setTimeout(() => setArmed(undefined), 3000)
    return () => clearTimeout(timer)
  }, [armed])

  async function remove(id: string) {
    try {
      const { ok, error } = await deleteProfile(id)
      if (!ok) onError(databaseErrorMessage(error || t('database.manager.deleteFailed')))
    } catch (error) {
      onError(databaseErrorMessage(error))
    }
    setArmed(undefined)
  }

  return (
    <ul>
      {profiles.map((profile) => {
        const { id, name, dialect, host, port, user, database } = profile
        const isActive = id === activeProfileId
        const isConnected = isActive && status === 'connected'
        const isConnecting = isActive && status === 'connecting'
        return (
          <li key={id} data-connected={isConnected}>
            <div>
              <strong>{name}</strong>
              <small>{dialect}</small>
              {isConnected && <small data-tone="success">{t('database.manager.connectedTag')}</small>}
              <p>{`${user ? `${user}@` : ''}${host}${port ? `:${port}` : ''}${database ? ` / ${database}` : ''}`}</p>
            </div>
            {isConnected ? (
              <Button size="xs" onClick={disconnect}>
                {t('database.manager.disconnect')}
              </Button>
            ) : (
              <Button
                size="xs"
                loading={isConnecting}
                onClick={() => {
                  onError('')
                  void connect(id)
                }}
              >
                {t(isConnecting ? 'database.manager.connecting' : 'database.manager.connect')}
              </Button>
            )}
            <IconButton
              icon={<Pencil />}
              label={t('database.manager.editName', { name })}
              onClick={() => onEdit(profile)}
            />
            {/* One button for both, so that it keeps the focus. */}
            <Button
              size="xs"
              variant={armed?.id === id ? 'danger' : 'ghost'}
              leadingIcon={armed?.id !== id && <Trash2 />}
              aria-label={armed?.id === id ? undefined : t('database.manager.deleteName', { name })}
              onClick={() => (armed?.id === id ? void remove(id) : setArmed({ id }))}
            >
              {armed?.id === id && t('database.manager.confirm')}
            </Button>
          </li>
        )
      })}
    </ul>
  )
}
