/*
 * Wraps Ark UI's select as a controlled drop-down: `value` comes from the caller, and a choice
 * goes to `onValueChange` without being kept here. The options become a collection with its own
 * type-ahead, which looks through the same text that the closed control shows. A portal puts the
 * list into the closest dialog or themed part around the control, or else into the body. `Options`
 * connects the open list to `useLayerFocus`.
 */
import { Select as ArkSelect, createListCollection, useSelectContext } from '@ark-ui/react/select'
import { type ReactNode, useMemo, useState } from 'react'
import { createPortal } from 'react-dom'
import type { ControlSize } from './control-size'
import { Check, ChevronDown } from './icons'
import { findTyped, pause } from './type-ahead'
import { useLayerFocus } from './use-layer-focus'
import './menu-surface.css'
import './select.css'

export interface SelectOption {
  value: string
  /**
   * If this is no plain string and there is no `triggerLabel`, the closed control and the
   * type-ahead fall back to `value`.
   */
  label: ReactNode
  /** Stands in the closed control instead of the label. */
  triggerLabel?: string
  icon?: ReactNode
  badge?: ReactNode
  disabled?: boolean
}

export interface SelectProps {
  value: string
  onValueChange?: (value: string) => void
  options: readonly SelectOption[]
  placeholder?: string
  leadingIcon?: ReactNode
  /** Shows the leading icon alone; the tooltip then tells the choice. */
  iconOnly?: boolean
  size?: ControlSize
  fluid?: boolean
  variant?: 'outline' | 'ghost'
  disabled?: boolean
  ariaLabel?: string
}

/** In a dialog the list belongs to the dialog: the page outside is inert. A part of the page may have its own theme. */
const layers = 'dialog, [role="dialog"], [role="alertdialog"], body [data-theme]'

/** What the closed control shows and what typing finds. */
const optionText = ({ triggerLabel, label, value }: SelectOption) =>
  triggerLabel ?? (typeof label === 'string' ? label : value)

/**
 * Makes the collection and replaces its `search`, which answers with the value to go to, or null
 * when nothing fits.
 */
function collectionOf(options: readonly SelectOption[]) {
  const collection = createListCollection({
    items: options,
    itemToString: optionText,
    isItemDisabled: (option) => option.disabled ?? false,
  })
  // Its own search passes over the entry that the first letters have found.
  collection.search = (letter, { state, currentValue }) => {
    // Each letter starts the wait anew, so letters add up to a word until `pause` goes by without
    // one.
    clearTimeout(state.timer)
    // The letters are kept in the `state` passed in, not in this closure, which is made anew with
    // each collection.
    state.keysSoFar += letter
    state.timer = window.setTimeout(() => {
      state.keysSoFar = ''
    }, pause)
    // Disabled options go first, so that `current` and the place from `findTyped` count in the
    // same list. Of none, a disabled date and time, time is at 1 here, not at 2.
    const allowed = options.filter(({ disabled }) => !disabled)
    const current = allowed.findIndex(({ value }) => value === currentValue)
    return allowed[findTyped(state.keysSoFar, allowed, optionText, current) ?? -1]?.value ?? null
  }
  return collection
}

export function Select({
  value,
  onValueChange,
  options,
  placeholder,
  leadingIcon,
  iconOnly = false,
  size = 'sm',
  fluid = false,
  variant = 'outline',
  disabled,
  ariaLabel,
}: SelectProps) {
  // The body serves until the root is mounted and its surroundings can be searched.
  const [layer, setLayer] = useState<Element>(document.body)
  // Depends on the identity of the array: a caller that writes `options` inline gets a new
  // collection with each render.
  const collection = useMemo(() => collectionOf(options), [options])
  // A `value` that no option has counts as no choice: Ark gets an empty selection and the
  // placeholder appears. With `iconOnly` the tooltip still shows the raw value.
  const chosen = options.find((option) => option.value === value)
  const text = chosen ? optionText(chosen) : undefined

  return (
    <ArkSelect.Root
      ref={(root) => {
        // This function is new with each render, so React calls it again each time, first with
        // null, which is passed over. Setting the same element again changes nothing, and so this
        // doesn't go round in circles.
        if (root) setLayer(root.closest(layers) ?? document.body)
      }}
      className="kr-select"
      data-size={variant === 'ghost' ? 'xs' : size}
      data-variant={variant}
      data-fluid={fluid || undefined}
      collection={collection}
      value={chosen ? [value] : []}
      onValueChange={(details) => onValueChange?.(details.value[0] ?? '')}
      disabled={disabled}
      positioning={{ placement: 'bottom-start', gutter: 4, overflowPadding: 4, strategy: 'fixed' }}
      lazyMount
      unmountOnExit
    >
      {ariaLabel && <ArkSelect.Label hidden>{ariaLabel}</ArkSelect.Label>}
      <ArkSelect.Trigger
        className="kr-select-trigger"
        title={iconOnly ? [ariaLabel, text ?? value].filter(Boolean).join(': ') : undefined}
      >
        {leadingIcon && (
          <span className="kr-select-icon" aria-hidden="true">
            {leadingIcon}
          </span>
        )}
        {!iconOnly && (
          <span className="kr-select-value" data-placeholder={text === undefined || undefined}>
            {text ?? placeholder}
          </span>
        )}
        <ChevronDown className="kr-select-chevron" aria-hidden="true" />
      </ArkSelect.Trigger>
      {createPortal(
        <ArkSelect.Positioner>
          <Options>
            {options.map((option) => (
              <ArkSelect.Item key={option.value} item={option} className="kr-menu-row">
                {option.icon && (
                  <span className="kr-menu-icon" aria-hidden="true">
                    {option.icon}
                  </span>
                )}
                <ArkSelect.ItemText className="kr-menu-label">{option.label}</ArkSelect.ItemText>
                {option.badge && <span className="kr-select-badge">{option.badge}</span>}
                {option === chosen && <Check aria-hidden="true" />}
              </ArkSelect.Item>
            ))}
          </Options>
        </ArkSelect.Positioner>,
        layer,
      )}
    </ArkSelect.Root>
  )
}

/**
 * Stands apart from `Select` because `useSelectContext` needs `ArkSelect.Root` above it. The
 * context reaches it through the portal, since React passes context along its own tree, not along
 * the page's.
 */
function Options({ children }: { children: ReactNode }) {
  const list = useLayerFocus(useSelectContext().open)
  return (
    <ArkSelect.Content ref={list} className="kr-menu-surface kr-select-content">
      {children}
    </ArkSelect.Content>
  )
}
