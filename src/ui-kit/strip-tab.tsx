import type { ReactNode } from 'react'
import './tabs.css'

interface StripTabProps {
  isActive: boolean
  onSelect: () => void
  /** Of what stands behind the tab; none is not worth a number. */
  count?: number
  disabled?: boolean
  children: ReactNode
}

/** A tab of a `ScrollStrip`. */
export const StripTab = ({ isActive, onSelect, count = 0, disabled, children }: StripTabProps) => (
  <button
    type="button"
    role="tab"
    className="kr-tab"
    aria-selected={isActive}
    tabIndex={isActive ? 0 : -1}
    disabled={disabled}
    onClick={onSelect}
  >
    {children}
    {count > 0 && <small>{count}</small>}
  </button>
)
