import { Fragment, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { CodeToken } from '../../ui-kit/highlight/highlighter'
import { VisibleText } from '../../ui-kit/visible-text'
import type { DiffRow } from '../model/aligned-rows'
import type { SymbolLink, SymbolTarget } from './symbol-target'

/** Nobody reads on in a line that no hand has written, and drawing all of it would hold up the page. */
const longestLine = 5000

interface CodeLineProps {
  row: Pick<DiffRow, 'text' | 'kind' | 'emphasis' | 'lineEnd'>
  tokens: readonly CodeToken[] | undefined
  links?: readonly SymbolLink[]
  /** Draws a name that leads somewhere. */
  linkTo?: (target: SymbolTarget) => ReactNode
}

/** A line in its colours, with what has changed in it marked and its names leading to their definitions. */
export function CodeLine({ row, tokens, links = [], linkTo }: CodeLineProps) {
  const { text, kind, emphasis = [], lineEnd } = row
  // How a line ends is said where it matters.
  const shown = text.slice(0, longestLine).replace(/\r$/, '')
  const linkEnd = ({ column, target }: SymbolLink) => column + target.name.length
  const cuts = new Set([...emphasis.flat(), ...links.flatMap((link) => [link.column, linkEnd(link)])])
  const pieces: ReactNode[] = []
  let at = 0
  const draw = (end: number, color: string | undefined) => {
    const [start, part] = [at, shown.slice(at, end)]
    at = end
    if (!part) return
    const isChanged = emphasis.some(([from, to]) => from <= start && start < to)
    const link = links.find(({ column }) => column === start)
    const content = link && linkTo ? linkTo(link.target) : <VisibleText>{part}</VisibleText>
    pieces.push(
      isChanged || color || link ? (
        <span key={start} style={{ color }} data-changed={isChanged ? kind : undefined}>
          {content}
        </span>
      ) : (
        <Fragment key={start}>{content}</Fragment>
      ),
    )
  }
  for (const { content, color } of tokens ?? [{ content: shown }]) {
    const end = at + content.length
    for (const cut of [...cuts].filter((cut) => at < cut && cut < end).sort((a, b) => a - b)) draw(cut, color)
    draw(end, color)
  }
  return (
    <>
      {pieces}
      {text.length > longestLine && '…'}
      {lineEnd && <LineEnd end={lineEnd} />}
    </>
  )
}

function LineEnd({ end }: { end: NonNullable<DiffRow['lineEnd']> }) {
  const { t } = useTranslation()
  return <small className="kr-line-end">{end === 'none' ? t('qualityReview.noLastBreak') : end}</small>
}
