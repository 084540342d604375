/*
 * Switches between two views of one choice: a menu of method names, and a text field for a name
 * that is not in it. Picking the custom entry opens the field. A confirmed name goes first to the
 * store of remembered methods and then to the caller, and the field gives way to the menu, which
 * lists it from then on. The chosen method itself is the caller's: nothing here changes it except
 * through `onChange`.
 */
import { type KeyboardEvent, memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { HTTP_METHODS, methodBadge } from '../../openapi/method'
import { isMethodToken } from '../../openapi/path-item'
import { methodColors } from '../../request/protocol-colors'
import { useRememberedMethodsStore } from '../../request/remembered-methods-store'
import { DropdownMenu } from '../../ui-kit/dropdown-menu'
import { ChevronDown } from '../../ui-kit/icons'
import './method-menu.css'

interface MethodMenuProps {
  /** Upper case. */
  method: string
  disabled?: boolean
  /** Keep the function: the address beside it is drawn at each key press. */
  onChange: (method: string) => void
}

/** Not the name of a method: it has a space. */
const other = 'other method'

/** The request's method: one of the well-known, of those that the user has typed before, or a new one. */
export const MethodMenu = memo(function MethodMenu({ method, disabled, onChange }: MethodMenuProps) {
  const { t } = useTranslation()
  const remembered = useRememberedMethodsStore((store) => store.methods)
  const [isTyping, setTyping] = useState(false)
  // `isTyping` outlives a lock: if the menu is disabled meanwhile, the button shows, and the field
  // comes back, empty, once the lock is gone.
  if (isTyping && !disabled) {
    return <MethodField onChange={onChange} onClose={() => setTyping(false)} />
  }

  const known: readonly string[] = [...remembered, ...HTTP_METHODS]
  // A method in neither list goes first, so that the menu has an entry for its current value.
  const names = known.includes(method) ? known : [method, ...known]
  return (
    <DropdownMenu
      ariaLabel={t('debug.httpMethodsAria')}
      className="kr-method-menu"
      minWidth={220}
      value={method}
      items={[
        { value: other, label: t('debug.customMethod') },
        ...names.map((name) => ({ value: name, label: <MethodName method={name} /> })),
      ]}
      onSelect={(name) => {
        // Choosing the current method again reports nothing.
        if (name === other) setTyping(true)
        else if (name !== method) onChange(name)
      }}
      trigger={
        <button
          type="button"
          className="kr-method"
          style={{ color: methodColors(method).color }}
          disabled={disabled}
          title={method}
          aria-label={t('debug.httpMethodAria', { method })}
        >
          {method.length > 7 ? methodBadge(method) : method}
          <ChevronDown aria-hidden="true" />
        </button>
      }
    />
  )
})

const MethodName = ({ method }: { method: string }) => (
  <span style={{ color: methodColors(method).color }}>{method}</span>
)

/**
 * The text lives only as long as the field, so leaving it by Escape or blur drops what was typed.
 */
function MethodField({ onChange, onClose }: { onChange: (method: string) => void; onClose: () => void }) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const isValid = isMethodToken(text)

  function onKeyDown(event: KeyboardEvent) {
    // With an invalid name Enter does nothing, and the field stays open for a correction.
    if (event.key === 'Enter' && isValid) {
      // `getState` writes without subscribing the field to the store.
      useRememberedMethodsStore.getState().remember(text)
      onChange(text)
      onClose()
    }
    if (event.key === 'Escape') onClose()
  }
  return (
    <input
      // biome-ignore lint/a11y/noAutofocus: the user has just asked for it
      autoFocus
      className="kr-method"
      aria-label={t('debug.customMethod')}
      aria-invalid={!isValid}
      placeholder="PURGE"
      maxLength={64}
      autoComplete="off"
      value={text}
      onChange={({ target }) => setText(target.value.toUpperCase())}
      onKeyDown={onKeyDown}
      onBlur={onClose}
    />
  )
}
