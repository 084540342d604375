/*
 * Lets the user choose a database connection, open or close it, and decide whether the AI may use
 * it. The state lives in the connection store; making, editing and managing connections is handed
 * to the owner of the bar. Being chosen and being connected are two things: the first decides what
 * can be edited or connected, the second which button is shown and whether the switch works.
 */
import { type RefObject, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { NativeSelect } from '../../ui-kit/native-select'
import { Switch } from '../../ui-kit/switch'
import { useDatabaseConnectionStore } from './database-connection-store'
import { useConnectedProfile } from './use-connected-profile'

interface ConnectionBarProps {
  /** The choice of a connection. */
  ref: RefObject<HTMLSelectElement | null>
  onNew: () => void
  onEdit: () => void
  onManage: () => void
}

export function ConnectionBar({ ref, onNew, onEdit, onManage }: ConnectionBarProps) {
  const { t } = useTranslation()
  // Ties the label to its switch, also when the bar is on the page more than once.
  const switchId = useId()
  // Taken without a selector, so the bar is drawn again after any change in the store.
  const { profiles, status, aiContextEnabled, activeProfile, connect, disconnect, setAiContextEnabled } =
    useDatabaseConnectionStore()
  // May be undefined: then the list shows its placeholder, and connecting and editing are
  // disabled.
  const active = activeProfile()
  const isConnected = useConnectedProfile() !== undefined
  const isConnecting = status === 'connecting'
  /** The button that was pressed can't keep the focus: it is disabled for a while, or for good. */
  const press = (action: () => void) => () => {
    // The focus moves before the action runs, while the pressed button is still there and enabled.
    // The list is a good place for it, as this bar never disables it.
    ref.current?.focus()
    action()
  }
  // Picking an entry of the list connects with its id straight away, whereas the button calls
  // `connect` without one. The switch is drawn as off while there is no connection, but the stored
  // `aiContextEnabled` is not changed by that.
  return (
    <div className="kr-live-connection">
      <NativeSelect
        ref={ref}
        size="xs"
        aria-label={t('database.manager.title')}
        value={active?.id ?? ''}
        onChange={({ target }) => void connect(target.value)}
      >
        <option value="" disabled>
          {t('database.live.selectDatabasePlaceholder')}
        </option>
        {profiles.map(({ id, name, dialect }) => (
          <option key={id} value={id}>
            {name} ({dialect})
          </option>
        ))}
      </NativeSelect>
      {isConnected ? (
        <Button size="xs" onClick={press(disconnect)}>
          {t('database.manager.disconnect')}
        </Button>
      ) : (
        <Button size="xs" disabled={!active} loading={isConnecting} onClick={press(() => void connect())}>
          {t(isConnecting ? 'database.manager.connecting' : 'database.manager.connect')}
        </Button>
      )}
      <Button size="xs" variant="ghost" onClick={onNew}>
        {t('database.live.newShort')}
      </Button>
      <Button size="xs" variant="ghost" disabled={!active} onClick={onEdit}>
        {t('database.live.editShort')}
      </Button>
      <Button size="xs" variant="ghost" onClick={onManage}>
        {t('database.live.manageShort')}
      </Button>
      <label htmlFor={switchId}>
        <Switch
          id={switchId}
          size="xs"
          label={t('database.live.useForAiContext')}
          checked={isConnected && aiContextEnabled}
          disabled={!isConnected}
          onChange={setAiContextEnabled}
        />
        {t('database.live.useForAiContext')}
      </label>
    </div>
  )
}
