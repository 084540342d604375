/*
 * Draws a file's rows in a virtual list, with a header before each change and finding cards below
 * the rows they concern. Rows are addressed by index, and the starts translate a change's number
 * into such an index. Position flows both ways: the parent scrolls through the ref or a jump from
 * the review view, while scrolling by the reader reports the change arrived at through onBlock.
 * Keys are handled on the scrolling area, so it takes the focus on mount if nothing else has it.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, type Ref, useImperativeHandle, useLayoutEffect, useMemo, useRef } from 'react'
import { latinKey } from '../../base/latin-key'
import type { ReviewFinding } from '../model/findings'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { useReviewProgressStore } from '../progress/progress-store'
import { partlyRead, useReadMarks } from '../progress/read-marks'
import { useReviewView } from '../workbench/review-view'
import { BlockHeader } from './block-header'
import { CodeRowView } from './code-row-view'
import { type CodeRow, isRowRead, showsLine } from './code-rows'
import { useColoredLines } from './colored-text'
import { FindingCard } from './finding-card'
import { NextFile } from './next-file'
import type { ShownFile } from './shown-file'
import { useHeldLine } from './use-held-line'

export interface CodeList {
  /**
   * Takes an index into the rows, not a line number.
   */
  show(row: number, align: 'start' | 'center'): void
}

interface CodeRowListProps {
  ref: Ref<CodeList>
  snapshot: ProjectSnapshot
  workspace: ReviewWorkspace
  file: ShownFile
  rows: readonly CodeRow[]
  /**
   * Index of the first row of each change, in ascending order; followScrolling relies on that
   * order.
   */
  starts: readonly number[]
  /** The change that the reader is at. */
  block: number
  query: string
  isSplit: boolean
  onBlock: (block: number) => void
  onStep: (step: 1 | -1) => void
  onRead: () => void
}

/**
 * Pixels, assumed for a row until it has been measured. 100 rows with 2 changes come to 100 * 20 +
 * 2 * 45 = 2090.
 */
const rowHeight = 20
const headerHeight = 45
/** How much room the lines take, unless some are wrapped. */
export const heightOfCode = (rowCount: number, blockCount: number) =>
  rowCount * rowHeight + blockCount * headerHeight
/** What stays in view above a change that was gone to. */
const linesAbove = 3
/**
 * One shared array, so that a file without findings doesn't look changed to useMemo on each
 * render.
 */
const noFindings: ReviewFinding[] = []

/** Lines of any number: only those in view are drawn, and a few around them. */
export function CodeRowList(props: CodeRowListProps) {
  const { snapshot, workspace, file, rows, starts, block, query, isSplit, onBlock } = props
  const { path, change, text, language } = file
  const area = useRef<HTMLDivElement>(null)
  // Old and new text are coloured separately. A row picks its tokens from each by its line number
  // less one.
  const before = useColoredLines(change?.before ?? '', language)
  const after = useColoredLines(text, language)
  const isBegun = useMemo(() => new Set(starts), [starts])
  const findings = useFindingsByRow(path, rows)
  const readMarks = useReadMarks(({ marks }) => marks)
  const partly = useMemo(() => partlyRead(readMarks, change), [readMarks, change])

  // The first offset counts plain rows only: a change at row 50 gives (50 - 3) * 20 = 940. Headers
  // further up are left out of it, and the effect on mount then scrolls by index.
  const virtualizer = useVirtualizer({
    count: rows.length,
    // Else the beginning of the file would flash up before its first change.
    initialOffset: () => Math.max(0, (starts[block] ?? 0) - linesAbove) * rowHeight,
    getScrollElement: () => area.current,
    estimateSize: (index) => (isBegun.has(index) ? rowHeight + headerHeight : rowHeight),
    overscan: 15,
    useFlushSync: false,
  })

  // With 'start', row 50 puts row 47 at the top, and row 1 is held at 0. Centred rows need no such
  // lead.
  const show = (row: number, align: 'start' | 'center') =>
    virtualizer.scrollToIndex(align === 'start' ? Math.max(0, row - linesAbove) : row, { align })
  useImperativeHandle(props.ref, () => ({ show }))

  useHeldLine(rows, virtualizer)
  // A jump meant for another file is ignored here.
  const jump = useReviewView((state) => (state.jump?.path === path ? state.jump : undefined))
  const reached = useRef<typeof jump>(undefined)
  useLayoutEffect(() => {
    // Compared by identity, so a new jump to the same line scrolls again.
    if (!jump || jump === reached.current) return
    const { line, side } = jump
    const shows = (row: CodeRow) =>
      side ? showsLine(row, side, line) : row.current === line || row.old === line
    // Without a side, either line number will do, and the first row that has it wins.
    const target = rows.findIndex(shows)
    // The jump isn't marked as reached, so it is tried again once the rows change.
    if (target < 0) return
    // Once: whoever has read on is not taken back when the file is saved.
    reached.current = jump
    show(target, 'center')
  }, [jump, rows])

  useLayoutEffect(() => {
    // A long file begins where it has changed.
    if (!jump && starts[block]) show(starts[block], 'start')
    // What led here is gone from the page, and with it the focus: the keys go on with the code.
    if (document.activeElement === document.body) area.current!.focus({ preventScroll: true })
  }, [])

  const items = virtualizer.getVirtualItems()

  /** Whoever scrolls away from a change has come to another one. */
  function followScrolling() {
    const { scrollTop, clientHeight } = area.current!
    const rowAt = (offset: number) => virtualizer.getVirtualItemForOffset(offset)?.index ?? 0
    // With changes at rows 10, 80 and 200 and rows 90 to 120 in view, no change begins in sight;
    // the last one before row 90 is taken, at index 1.
    const [top, bottom] = [rowAt(scrollTop), rowAt(scrollTop + clientHeight)]
    // A missing start counts as -1, which is above any row and so never visible.
    const isVisible = (start = -1) => top <= start && start <= bottom
    // The current change stays current while its first row is in view, even if others begin there
    // too.
    if (isVisible(starts[block])) return
    const visible = starts.findIndex((start) => isVisible(start))
    const next = visible >= 0 ? visible : starts.findLastIndex((start) => start < top)
    // Above the first change there is none to move to, and the current one is kept.
    if (next >= 0 && next !== block) onBlock(next)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { target, key, altKey, ctrlKey, metaKey } = event
    // Keys pressed in buttons or cards inside the list are left to them, and combinations such as
    // Ctrl+R to the browser.
    if (altKey || ctrlKey || metaKey || !(target as Element).matches('.kr-code-rows, .kr-symbol')) return
    const letter = latinKey(event)
    if (letter === 'n' || letter === 'p') props.onStep(letter === 'n' ? 1 : -1)
    else if (letter === 'r') props.onRead()
    else if (key === 'ArrowRight' || key === 'ArrowLeft') focusSymbol(area.current!, key === 'ArrowRight')
    else return
    // Other keys have returned by now, so the up and down arrows still scroll.
    event.preventDefault()
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would be no place for code
    <div
      ref={area}
      role="group"
      className="kr-code-rows"
      dir="ltr"
      aria-label={path}
      aria-keyshortcuts="n p r"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
      tabIndex={0}
      data-changed={starts.length > 0 || undefined}
      data-new={(change?.status === 'added' && partly.size === 0) || undefined}
      onScroll={followScrolling}
      onKeyDown={onKeyDown}
    >
      <div className="kr-code-space" style={{ height: virtualizer.getTotalSize() }}>
        {items.map(({ index, start }) => {
          const row = rows[index]!
          return (
            <div key={index} data-index={index} ref={virtualizer.measureElement} style={{ top: start }}>
              {change && isBegun.has(index) && (
                <BlockHeader
                  {...{ snapshot, workspace, change }}
                  block={row.block!}
                  isCurrent={starts[block] === index}
                />
              )}
              <CodeRowView
                {...{ snapshot, path, row, isSplit, query }}
                isRead={partly.has(row.block ?? -1) && isRowRead(readMarks, change!, row)}
                oldTokens={before[(row.old ?? 1) - 1]}
                newTokens={after[(row.current ?? 1) - 1]}
              />
              {(findings.get(index) ?? noFindings).map((finding) => (
                <FindingCard key={finding.id} finding={finding} />
              ))}
            </div>
          )
        })}
      </div>
      <NextFile workspace={workspace} path={path} />
    </div>
  )
}

function useFindingsByRow(path: string, rows: readonly CodeRow[]): Map<number, ReviewFinding[]> {
  const findings = useReviewProgressStore(({ files }) => files[path]?.findings) ?? noFindings
  const isSource = useReviewView(({ codeView }) => codeView === 'source')
  return useMemo(() => {
    const byRow = new Map<number, ReviewFinding[]>()
    // The source view gets no finding cards.
    for (const finding of isSource ? [] : findings) {
      // The row depends on the side as well, since old and new line numbers differ.
      const row = rows.findIndex((one) => showsLine(one, finding.side, finding.line))
      byRow.set(row, [...(byRow.get(row) ?? []), finding])
    }
    return byRow
  }, [findings, rows, isSource])
}

/** One stop for the Tab key is enough for all names; the arrows lead from one to the next. */
function focusSymbol(area: HTMLElement, isForward: boolean): void {
  const box = area.getBoundingClientRect()
  // The list also draws rows outside the view; focusing a name there would make the code scroll.
  const symbols = [...area.querySelectorAll<HTMLElement>('.kr-symbol')].filter((symbol) => {
    const { top, bottom } = symbol.getBoundingClientRect()
    return top >= box.top && bottom <= box.bottom
  })
  const at = symbols.indexOf(document.activeElement as HTMLElement)
  // With no name focused, the right arrow takes the first and the left arrow the last. At either
  // end the index finds nothing, so the focus stays instead of wrapping round.
  const next = at < 0 ? (isForward ? symbols[0] : symbols.at(-1)) : symbols[at + (isForward ? 1 : -1)]
  next?.focus()
}
