import type { ReactNode } from 'react'
import './card-frame.css'

interface CardFrameProps {
  icon?: ReactNode
  title: ReactNode
  /** Beside the title: how it stands, or how many there are. */
  aside?: ReactNode
  status?: string
  children?: ReactNode
}

/** What all cards have in common: a title, and below it what there is to see and to do. */
export function CardFrame({ icon, title, aside, status, children }: CardFrameProps) {
  return (
    <section className="kr-card" data-status={status}>
      <header>
        {icon && <span aria-hidden="true">{icon}</span>}
        <h3>{title}</h3>
        {aside && <small>{aside}</small>}
      </header>
      {children}
    </section>
  )
}
