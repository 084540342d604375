/*
 * Draws one row of a file, either as a single line or as its old and new versions beside each
 * other. The rows arrive finished from codeRows; here each gets its number, mark, tokens and,
 * where it is a single line, its symbol links. The memo compares props by identity, so a row is
 * skipped only while its parent passes the same row and token arrays again.
 */
import { memo } from 'react'
import type { CodeToken } from '../../ui-kit/highlight/highlighter'
import type { DiffRow } from '../model/aligned-rows'
import type { ProjectSnapshot } from '../model/records'
import { CodeLine } from './code-line'
import type { CodeRow } from './code-rows'
import { SymbolName } from './symbol-name'
import { linksOfLine, type SymbolTarget } from './symbol-target'

interface CodeRowViewProps {
  snapshot: ProjectSnapshot
  path: string
  row: CodeRow
  oldTokens: readonly CodeToken[] | undefined
  newTokens: readonly CodeToken[] | undefined
  /**
   * Has to agree with how the rows were built: without left and right both halves would be drawn
   * empty.
   */
  isSplit: boolean
  isRead?: boolean
  /** Rows that hold it are marked. */
  query: string
}

/**
 * An undefined mark makes React leave the attribute out altogether.
 */
const marks = { same: undefined, delete: '−', add: '+' }

/** One line of code, or its two versions beside each other. */
export const CodeRowView = memo(function CodeRowView(props: CodeRowViewProps) {
  const { snapshot, path, row, oldTokens, newTokens, isSplit, isRead, query } = props
  if (isSplit) {
    return (
      <div className="kr-code-pair">
        <Line row={row.left} number={row.left?.old} tokens={oldTokens} isRead={isRead} />
        <Line row={row.right} number={row.right?.current} tokens={newTokens} isRead={isRead} />
      </div>
    )
  }
  const { kind, text, old, current } = row
  // A deleted line exists in the old version only, so its number and tokens come from there, and
  // it gets no links, which are looked up by current number.
  const isDeleted = kind === 'delete'
  return (
    <Line
      row={row}
      number={isDeleted ? old : current}
      tokens={isDeleted ? oldTokens : newTokens}
      links={isDeleted || !current ? undefined : linksOfLine(snapshot, path, current, text)}
      isRead={isRead}
      isMatch={query !== '' && text.toLowerCase().includes(query.toLowerCase())}
    />
  )
})

const linkTo = (target: SymbolTarget) => <SymbolName target={target} />

interface LineProps {
  /**
   * Undefined where a pair lacks one version: the empty line is still drawn, with the kind 'none'.
   */
  row: DiffRow | undefined
  number: number | undefined
  tokens: readonly CodeToken[] | undefined
  links?: ReturnType<typeof linksOfLine>
  isRead?: boolean
  isMatch?: boolean
}

/** Number and mark are drawn by the stylesheet, so that copied code holds neither. */
const Line = ({ row, number, tokens, links, isRead, isMatch }: LineProps) => (
  <div
    className="kr-code-line"
    data-kind={row?.kind ?? 'none'}
    data-number={number}
    data-mark={row && marks[row.kind]}
    data-match={isMatch || undefined}
    data-read={isRead || undefined}
  >
    {row && <CodeLine row={row} tokens={tokens} links={links} linkTo={linkTo} />}
  </div>
)
