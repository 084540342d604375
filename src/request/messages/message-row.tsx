import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { TitleField } from '../../ui-kit/editable-title'
import { IconButton } from '../../ui-kit/icon-button'
import { Ellipsis } from '../../ui-kit/icons'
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
  onRename: (name: string) => void
  onRenamed: () => void
  onMenu: (x: number, y: number) => void
}

export function MessageRow(props: MessageRowProps) {
  const { message, place, type, isSelected, isRenamed, readOnly, mark } = props
  const { onSelect, onRename, onRenamed, onMenu } = props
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
        tabIndex={isSelected ? 0 : -1}
        draggable={!readOnly && !isRenamed}
        disabled={readOnly}
        aria-label={t('request.message.drag', { name })}
      />
      {isRenamed ? (
        <TitleField
          ref={selectLater}
          label={t('debug.msg.nameAria')}
          value={message.name}
          onChange={onRename}
          onClose={onRenamed}
        />
      ) : (
        <button
          type="button"
          aria-pressed={isSelected}
          tabIndex={isSelected ? 0 : -1}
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
        tabIndex={isSelected ? 0 : -1}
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

/** The menu that asked for the field gives the focus back first. */
const selectLater = (field: HTMLInputElement | null) => {
  if (field) requestAnimationFrame(() => field.select())
}
