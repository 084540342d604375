import type { ReactNode } from 'react'
import './tabs.css'

interface StripTabProps {
  isActive: boolean
  onSelect: () => void
  /** Of what stands behind the tab; none is not worth a number. */
  count?: number
  /** It can still get the focus, so that keys find the way past it. */
  disabled?: boolean
  title?: string
  children: ReactNode
}

/** A tab of a `ScrollStrip`. */
export const StripTab = ({ isActive, onSelect, count = 0, disabled, title, children }: StripTabProps) => (
  <button
    type="button"
    role="tab"
    className="kr-tab"
    aria-selected={isActive}
    aria-disabled={disabled}
    title={title}
    tabIndex={isActive ? 0 : -1}
    onClick={disabled ? undefined : onSelect}
  >
    {children}
    {count > 0 && <small>{count}</small>}
  </button>
)
