import { type ReactNode, useId } from 'react'

interface TitledSectionProps {
  title: string
  /** Beside the title. */
  aside?: ReactNode
  children: ReactNode
}

export function TitledSection({ title, aside, children }: TitledSectionProps) {
  const id = useId()
  const heading = <h3 id={id}>{title}</h3>
  return (
    <section aria-labelledby={id}>
      {aside ? (
        <header>
          {heading}
          {aside}
        </header>
      ) : (
        heading
      )}
      {children}
    </section>
  )
}
