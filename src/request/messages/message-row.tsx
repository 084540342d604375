import { Ellipsis } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../ui-kit/icon-button'
import type { MessageGroup } from '../model/message-group'
import type { ReorderMark } from '../use-reorder'

const badges = { text: 'TEXT', json: 'JSON', binary: 'B64' }

export interface MessageRowProps {
  message: MessageGroup
  place: number
  type: MessageGroup['type']
  isSelected: boolean
  isRenamed: boolean
  readOnly: boolean
  mark: ReorderMark | undefined
  onSelect: () => void
  /** Without a name when nothing is to change. */
  onRename: (name?: string) => void
  onMenu: (x: number, y: number) => void
}

export function MessageRow(props: MessageRowProps) {
  const { message, place, type, isSelected, isRenamed, readOnly, mark, onSelect, onRename, onMenu } = props
  const { t } = useTranslation()
  const name = message.name || t('request.message.untitled')
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isSelected) row.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [isSelected])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu has a button, too
    <div
      ref={row}
      role="presentation"
      className="kr-message-row"
      data-item={place}
      data-mark={mark}
      data-selected={isSelected || undefined}
      onContextMenu={(event) => {
        if (readOnly) return
        event.preventDefault()
        onMenu(event.clientX, event.clientY)
      }}
    >
      <button
        type="button"
        className="kr-drag-handle"
        draggable={!readOnly && !isRenamed}
        disabled={readOnly}
        aria-label={t('request.message.drag', { name })}
      />
      {isRenamed ? (
        <RenameField name={message.name} onRename={onRename} />
      ) : (
        <button
          type="button"
          role="tab"
          aria-selected={isSelected}
          aria-label={name}
          disabled={readOnly && !isSelected}
          onClick={onSelect}
        >
          <span>{name}</span>
          <small>{badges[type]}</small>
        </button>
      )}
      <IconButton
        icon={<Ellipsis />}
        label={t('request.message.actions', { name })}
        disabled={readOnly}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect()
          onMenu(left, bottom + 2)
        }}
      />
    </div>
  )
}

function RenameField({ name, onRename }: { name: string; onRename: (name?: string) => void }) {
  const { t } = useTranslation()
  const isAbandoned = useRef(false)
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    event.stopPropagation()
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    isAbandoned.current = event.key === 'Escape'
    event.currentTarget.blur()
  }
  return (
    <input
      ref={(field) => {
        // After the menu that asked for it has given the focus back.
        if (field) requestAnimationFrame(() => field.select())
      }}
      aria-label={t('debug.msg.nameAria')}
      defaultValue={name}
      maxLength={120}
      onKeyDown={onKeyDown}
      onBlur={({ target }) => {
        const typed = target.value.trim()
        onRename(isAbandoned.current || !typed || typed === name ? undefined : typed)
      }}
    />
  )
}
