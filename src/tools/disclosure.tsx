/*
 * A small button with an arrow for its state. It holds no state of its own: the parent passes
 * `open` and decides what to fold.
 */
import type { ReactNode } from 'react'
import { Button } from '../ui-kit/button'
import { ChevronDown, ChevronRight } from '../ui-kit/icons'

interface DisclosureProps {
  open: boolean
  /**
   * Receives the state that is wanted, not the present one.
   */
  onToggle: (open: boolean) => void
  children: ReactNode
}

/** The button of a part that can be folded away. */
export function Disclosure({ open, onToggle, children }: DisclosureProps) {
  return (
    <Button
      variant="ghost"
      size="xs"
      leadingIcon={open ? <ChevronDown /> : <ChevronRight className="kr-directional" />}
      aria-expanded={open}
      onClick={() => onToggle(!open)}
    >
      {children}
    </Button>
  )
}
