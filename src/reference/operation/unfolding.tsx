import { type ReactNode, useState } from 'react'

interface UnfoldingProps {
  title: string
  /** Built once it is opened. */
  children: ReactNode
}

/** What few readers ask for. */
export function Unfolding({ title, children }: UnfoldingProps) {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <details
      className="kre-oas-unfolding"
      open={isOpen}
      onToggle={(event) => setIsOpen(event.currentTarget.open)}
    >
      <summary>{title}</summary>
      {isOpen && children}
    </details>
  )
}
