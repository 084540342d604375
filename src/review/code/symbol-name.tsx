import type { KeyboardEvent } from 'react'
import { useHoverCard } from './hover-card'
import { OpenFullFile, RelatedCodeView } from './related-code-view'
import type { SymbolTarget } from './symbol-target'

/** A name in the code that shows what it means. The arrow keys lead from one to the next, see `CodeView`. */
export function SymbolName({ target }: { target: SymbolTarget }) {
  const { name, path, line } = target
  const label = `${name} · ${path}:L${line}`
  const card = useHoverCard(label, () => (
    <section className="kr-definition">
      <header>
        <strong>{name}</strong>
        <span title={path}>
          {path}:L{line}
        </span>
        <OpenFullFile place={target} onOpen={card.hide} />
      </header>
      <RelatedCodeView {...target} />
    </section>
  ))
  return (
    // biome-ignore lint/a11y/useSemanticElements: a real button would not wrap with the line that it is a part of
    <span
      role="button"
      tabIndex={-1}
      className="kr-symbol"
      aria-label={label}
      aria-haspopup="dialog"
      {...card.handlers}
      onClick={({ currentTarget }) => card.show(currentTarget)}
      onKeyDown={(event: KeyboardEvent<HTMLElement>) => {
        if (event.key !== 'Enter' && event.key !== ' ') return
        event.preventDefault()
        card.toggle(event.currentTarget)
      }}
    >
      {name}
    </span>
  )
}
