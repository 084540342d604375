/*
 * Shows a button with a menu of all PROTOCOLS and passes the picked one to its parent through
 * onNew, keeping no state of its own.
 */
import { useTranslation } from 'react-i18next'
import { PROTOCOLS, type Protocol } from '../openapi/operation-protocol'
import { useShortcutTitle } from '../platform/shortcuts/use-shortcut-keys'
import { Button } from '../ui-kit/button'
import { DropdownMenu } from '../ui-kit/dropdown-menu'
import { ChevronDown, Plus } from '../ui-kit/icons'
import { renderProtocolIcon } from './protocol-icon'

/**
 * Built once when the module loads, since neither labels nor icons depend on the language or on
 * props. Each value is the protocol exactly as PROTOCOLS spells it, which is what makes the cast
 * in onSelect hold.
 */
const items = PROTOCOLS.map((protocol) => ({
  value: protocol,
  label: protocol.toUpperCase(),
  icon: renderProtocolIcon(protocol),
}))

/** Starts a quick request of the protocol that the user picks. */
export function NewRequestMenu({ onNew }: { onNew: (protocol: Protocol) => void }) {
  const { t } = useTranslation()
  const label = t('apiNavigator.newRequest')
  // Only the title is built with the shortcut's command. The aria-label stays the bare label, so
  // the button's accessible name is the same whatever the title says.
  const title = useShortcutTitle('file.newRequest', label)
  return (
    <DropdownMenu
      items={items}
      onSelect={(protocol) => onNew(protocol as Protocol)}
      trigger={
        <Button className="kr-new-request" aria-label={label} title={title} leadingIcon={<Plus size={14} />}>
          <span>{label}</span>
          <ChevronDown size={12} aria-hidden="true" />
        </Button>
      }
    />
  )
}
