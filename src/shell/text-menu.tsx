import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { EditingKey } from '../bridge/services/desktop'
import { isOwnWindow } from '../platform/is-desktop'
import { ContextMenu } from '../ui-kit/context-menu'
import { textFields } from '../ui-kit/text-fields'

interface Place {
  x: number
  y: number
  /** A modal dialog leaves no mouse to what lies outside of it. */
  layer: Element
  /** Where people write; else the text can only be read. */
  field: HTMLElement | null
  isSelected: boolean
  isReadOnly: boolean
}

/** Elsewhere the system knows how words are spelled, and the browser's menu says so. */
const isOurs = () => isOwnWindow() && window.desktopApi?.platform === 'linux'

/** What can be done with the text under the mouse. */
export function TextMenu() {
  const { t } = useTranslation()
  const [place, setPlace] = useState<Place>()

  useEffect(() => {
    const open = (event: MouseEvent) => {
      const next = event.defaultPrevented ? undefined : placeOf(event)
      if (!next) return
      event.preventDefault()
      setPlace(next)
    }
    if (isOurs()) window.addEventListener('contextmenu', open)
    return () => window.removeEventListener('contextmenu', open)
  }, [])

  if (!place) return null
  const { x, y, layer, field, isSelected, isReadOnly } = place
  const entry = (label: string, key: EditingKey, isPossible = true) => ({
    label,
    disabled: !isPossible,
    onSelect: () => {
      field?.focus()
      window.desktopApi!.press(key)
    },
  })
  const copy = entry(t('common.text.copy'), 'c', isSelected)
  const items = field
    ? [
        entry(t('common.undo'), 'z', !isReadOnly),
        entry(t('common.text.redo'), 'y', !isReadOnly),
        { ...entry(t('common.text.cut'), 'x', isSelected && !isReadOnly), separator: true },
        copy,
        entry(t('common.text.paste'), 'v', !isReadOnly),
        { ...entry(t('common.text.selectAll'), 'a'), separator: true },
      ]
    : [copy]
  return createPortal(
    <ContextMenu open onOpenChange={(open) => !open && setPlace(undefined)} x={x} y={y} items={items} />,
    layer,
  )
}

function placeOf({ target, clientX: x, clientY: y }: MouseEvent): Place | undefined {
  const layer = (target as Element).closest('[aria-modal="true"]') ?? document.body
  const field = (target as Element).closest<HTMLElement>(textFields)
  const isInput = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  const isSelected = isInput ? canCopyFrom(field) : window.getSelection()?.isCollapsed === false
  return field || isSelected
    ? { x, y, layer, field, isSelected, isReadOnly: isInput && (field.readOnly || field.disabled) }
    : undefined
}

/** Passwords are never copied, and of numbers a field doesn't tell whether any are selected. */
const canCopyFrom = ({ type, selectionStart, selectionEnd }: HTMLInputElement | HTMLTextAreaElement) =>
  type !== 'password' && (selectionStart === null || selectionStart !== selectionEnd)
