import type { ComponentType, CSSProperties } from 'react'
import './server-framework-chip.css'

/** A language or a framework and its sign. */
export interface ServerMark {
  id: string
  label: string
  Icon: ComponentType<{ size: number }>
  /** The brand's own. */
  color: string
  /** The sign keeps its own colours. */
  multicolor?: boolean
}

export function ServerFrameworkChip({ mark }: { mark: ServerMark }) {
  const { label, Icon, color, multicolor = false } = mark
  return (
    <span
      className="kr-framework-chip"
      data-multicolor={multicolor}
      style={{ '--brand-color': color } as CSSProperties}
    >
      <i aria-hidden="true">
        <Icon size={14} />
      </i>
      {label}
    </span>
  )
}
