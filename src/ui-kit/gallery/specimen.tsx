import type { ReactNode } from 'react'

/** One row of a section: what it shows, and the controls. */
export function Specimen({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="gallery-specimen">
      <h3>{title}</h3>
      <div>{children}</div>
    </div>
  )
}
