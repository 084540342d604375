import type { ReactNode } from 'react'

export interface PreviewHeadProps {
  format: string
  title?: ReactNode
  children?: ReactNode
}

/** Says what the data is; its search stands beside that. */
export const PreviewHead = ({ format, title, children }: PreviewHeadProps) => (
  <header className="kr-data-preview-head">
    <span className="kr-data-preview-format">{format}</span>
    {title && <strong>{title}</strong>}
    {children}
  </header>
)
