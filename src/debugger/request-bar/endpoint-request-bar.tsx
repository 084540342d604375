import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { useDebouncedValue } from '../../platform/files/use-debounced-value'
import { useShortcutTitle } from '../../platform/shortcuts/use-shortcut-keys'
import type { EditorVariable } from '../../request/model/editor-variables'
import { isAbsoluteUrl } from '../../request/model/request-url'
import { VariableTextEditor } from '../../request/variable-text/variable-text-editor'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { DropdownMenu } from '../../ui-kit/dropdown-menu'
import { IconButton } from '../../ui-kit/icon-button'
import { ChevronDown, Save, Send, Square } from '../../ui-kit/icons'
import { Spinner } from '../../ui-kit/spinner'
import { Toolbar } from '../../ui-kit/toolbar'
import './endpoint-request-bar.css'
import { MethodMenu } from './method-menu'

export interface EndpointRequestBarProps {
  /** Upper case. Without one, and without a choice of protocols, nothing stands before the address. */
  method?: string | undefined
  onMethodChange: (method: string) => void
  /** In place of the method. */
  protocols?: { label: string; options: readonly string[]; onChange: (label: string) => void } | undefined
  /** Before the address and after it. */
  urlPrefix?: ReactNode
  urlSuffix?: ReactNode
  /** In place of the address. */
  addressContent?: ReactNode

  url: string
  placeholder?: string
  variables: readonly EditorVariable[]
  onUrlChange: (url: string) => void
  onUrlBlur?: () => void
  /** Whether it has taken what was pasted. */
  onUrlPaste?: (text: string) => boolean
  /** Whether it has taken back what was pasted. */
  onUrlUndo?: () => boolean

  isDirty: boolean
  onSave: () => void
  /** What else can be made of the request. */
  actions?: ReactNode

  /** Something runs, and the button stops it. */
  isSending: boolean
  /** It is still on its way; else a connection is open, and its address stays as it is. */
  isPending: boolean
  sendDisabled?: boolean
  sendLabel?: string
  stopLabel?: string
  onSend: () => void
  onStop: () => void
}

/** Where a request goes, and the button that sends it. */
export function EndpointRequestBar(props: EndpointRequestBarProps) {
  const { method, protocols, url, isDirty, isSending, isPending, sendDisabled = false } = props
  const { t } = useTranslation()
  // Most answers are there before anybody could read "Stop", and many before anybody misses a sign of life.
  const showsStop = useDebouncedValue(isSending, 200) && isSending
  const showsWork = useDebouncedValue(isPending, 100) && isPending
  const button = useRef<HTMLButtonElement>(null)
  const stopping = useRef<HTMLButtonElement>(null)
  const isLocked = isSending && !isPending
  useLayoutEffect(() => {
    if (isLocked && document.activeElement === document.body) stopping.current?.focus()
  }, [isLocked, showsStop])
  const saving = useRef<HTMLButtonElement>(null)
  // Nothing is left to save, and a button that is off loses the focus.
  useLayoutEffect(() => {
    if (!isDirty && document.activeElement === saving.current) button.current?.focus()
  }, [isDirty])
  const sendLabel = props.sendLabel ?? t('debug.send')
  const sendTitle = useShortcutTitle('request.send', sendLabel)
  const send = () => {
    if (!sendDisabled && !isSending) props.onSend()
  }
  return (
    <section className="kr-request-bar" aria-label={t('debug.workspaceEndpointAria')}>
      <div
        className="kr-request-address"
        dir="ltr"
        onKeyDownCapture={(event) => {
          const isUndo =
            (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === 'z'
          if (!isUndo || !inAddress(event.target) || !props.onUrlUndo?.()) return
          event.preventDefault()
          event.stopPropagation()
        }}
        onPasteCapture={(event) => {
          if (isLocked || !inAddress(event.target)) return
          // As it was copied: the field itself knows no lines.
          const text = event.clipboardData.getData('text/plain')
          // An address may also be a piece of another one.
          const isPiece = isAbsoluteUrl(text) && url !== '' && String(getSelection()) !== url
          if (isPiece || !props.onUrlPaste?.(text)) return
          event.preventDefault()
          event.stopPropagation()
        }}
      >
        <Toolbar aria-label={t('debug.requestConfigAria')}>
          {protocols ? (
            <ProtocolMenu {...protocols} disabled={isSending} />
          ) : (
            method && <MethodMenu method={method} disabled={isLocked} onChange={props.onMethodChange} />
          )}
          {props.urlPrefix}
        </Toolbar>
        {props.addressContent || (
          <VariableTextEditor
            className="kr-request-url"
            value={url}
            variables={props.variables}
            disabled={isLocked}
            placeholder={props.placeholder ?? t('debug.urlPlaceholder')}
            ariaLabel={t('debug.requestUrlAria')}
            submitOnEnter
            expansionMode="overlay"
            minHeight={34}
            maxFocusedHeight={132}
            onChange={props.onUrlChange}
            onBlur={props.onUrlBlur}
            onSubmit={send}
          />
        )}
        {props.urlSuffix}
        {/* Not in the place of the other button: whoever clicks that twice would call back what has just gone out. */}
        {showsStop && (
          <Button
            ref={stopping}
            className="kr-request-stop"
            variant="ghost"
            leadingIcon={<Square fill="currentColor" />}
            onClick={() => changeAndFocus(props.onStop, () => button.current)}
          >
            {props.stopLabel ?? t('debug.stop')}
          </Button>
        )}
        {showsWork && <div role="progressbar" aria-label={sendLabel} />}
      </div>
      <IconButton
        ref={saving}
        size="sm"
        icon={<Save />}
        label={t('debug.saveRequest')}
        title={t(isDirty ? 'debug.saveRequest' : 'debug.noUnsavedChanges')}
        disabled={isSending || !isDirty}
        onClick={props.onSave}
      />
      {props.actions}
      <Button
        ref={button}
        className="kr-request-send"
        variant="primary"
        leadingIcon={showsWork ? <Spinner /> : <Send />}
        disabled={sendDisabled || showsStop}
        title={sendTitle}
        // A double click or a key that is held means one request, also where the first has its answer by then.
        onClick={({ detail }) => detail < 2 && send()}
        onKeyDown={(event) => event.repeat && event.preventDefault()}
      >
        {sendLabel}
      </Button>
    </section>
  )
}

const inAddress = (target: EventTarget): boolean => (target as Element).closest('.kr-request-url') !== null

type ProtocolMenuProps = NonNullable<EndpointRequestBarProps['protocols']> & { disabled: boolean }

function ProtocolMenu({ label, options, onChange, disabled }: ProtocolMenuProps) {
  const { t } = useTranslation()
  return (
    <DropdownMenu
      ariaLabel={t('debug.protocolTransportsAria')}
      minWidth={220}
      value={label}
      items={options.map((option) => ({ value: option, label: option }))}
      onSelect={(option) => option !== label && onChange(option)}
      trigger={
        <button
          type="button"
          className="kr-method"
          disabled={disabled}
          aria-label={t('debug.protocolAria', { label })}
        >
          {label}
          <ChevronDown aria-hidden="true" />
        </button>
      }
    />
  )
}
