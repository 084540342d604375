/*
 * Shows options as buttons that act as one radio group. The choice lives with the caller through
 * `value` or else in `own`; clicks and keys both go through `choose`, which reports only a real
 * change. For keys, `placeAfter` finds the place among the enabled options, and the focus moves
 * along with the choice.
 */
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ControlSize } from './control-size'
import { placeAfter } from './focus-by-key'
import './segmented-control.css'

export interface SegmentedOption {
  value: string
  label: ReactNode
  icon?: ReactNode
  title?: string
  disabled?: boolean
}

export interface SegmentedControlProps {
  options: readonly SegmentedOption[]
  /** Given: the caller owns the choice. */
  value?: string
  /**
   * Read at the first render only. Without it the first option is chosen.
   */
  defaultValue?: string
  onValueChange?: (value: string) => void
  size?: ControlSize
  ariaLabel?: string
  fluid?: boolean
  disabled?: boolean
}

export function SegmentedControl({
  options,
  value,
  defaultValue = options[0]?.value ?? '',
  onValueChange,
  size = 'xs',
  ariaLabel,
  fluid = false,
  disabled = false,
}: SegmentedControlProps) {
  const { t } = useTranslation()
  const [own, setOwn] = useState(defaultValue)
  const current = value ?? own

  function choose(next: string) {
    if (next === current) return
    // Where the caller owns the choice, the display waits for a new `value`.
    if (value === undefined) setOwn(next)
    onValueChange?.(next)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const candidates = disabled ? [] : options.filter((option) => !option.disabled)
    const at = candidates.findIndex((option) => option.value === current)
    // When `placeAfter` names no place, -1 reads undefined and the key keeps its usual effect. Of
    // A, disabled B and C, the candidates are A and C, so the place after A is 1, which is C.
    const next = candidates[placeAfter(event, at, candidates.length) ?? -1]
    if (!next) return
    event.preventDefault()
    choose(next.value)
    // The buttons stand in the order of `options`, disabled ones included, so the index must come
    // from there: C is 1 among the candidates but 2 here.
    const segment = event.currentTarget.children[options.indexOf(next)] as HTMLElement
    segment.focus()
  }

  return (
    <div
      role="radiogroup"
      className="kr-segmented-control"
      aria-label={ariaLabel ?? t('baseUi.options')}
      aria-disabled={disabled || undefined}
      data-size={size}
      data-fluid={fluid || undefined}
      onKeyDown={onKeyDown}
    >
      {options.map((option) => {
        const selected = option.value === current
        return (
          // biome-ignore lint/a11y/useSemanticElements: a native radio can't hold an icon and a label
          <button
            key={option.value}
            type="button"
            role="radio"
            aria-checked={selected}
            tabIndex={selected ? 0 : -1}
            title={option.title}
            disabled={disabled || option.disabled}
            data-value={option.value}
            data-selected={selected || undefined}
            onClick={() => choose(option.value)}
          >
            {option.icon && (
              <span className="kr-segmented-icon" aria-hidden="true">
                {option.icon}
              </span>
            )}
            {option.label}
          </button>
        )
      })}
    </div>
  )
}
