/*
 * Shows the selected file with its changes, or says why there is none to show. CodeView looks up
 * the change and the text and passes them through useOnceColored, which holds on to the previous
 * file until the next has colours or the wait is over. FileCode then derives the rows, and from
 * these the block starts and the matches, and keeps the chosen block, the query and the current
 * match as its state. Steps, searches and reading on all end in showBlock or showMatch, which move
 * the list through its ref, unless reading on opens another file.
 */
import { useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { EmptyState } from '../../ui-kit/empty-state'
import { lineInHunk } from '../model/lines'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { fileOf } from '../model/related-code'
import { changeOf, omissionOf } from '../model/review-context'
import { useReviewProgressStore } from '../progress/progress-store'
import { markRead, nextUnread, useReadMarks } from '../progress/read-marks'
import { openFile, useReviewView } from '../workbench/review-view'
import { ChangeMap } from './change-map'
import { type CodeList, CodeRowList } from './code-row-list'
import { blockStarts, type CodeRow, codeRows, isRowRead, matchingRows } from './code-rows'
import { CodeTools } from './code-tools'
import { useOnceColored } from './colored-text'
import { FileHeader } from './file-header'
import { HoverCardArea } from './hover-card'
import { languageOfPath } from './language-of-path'
import type { ShownFile } from './shown-file'
import './code-view.css'

interface CodeViewProps {
  snapshot: ProjectSnapshot
  workspace: ReviewWorkspace
}

const reasonTexts = {
  noText: 'qualityReview.hidden.noText',
  secret: 'qualityReview.hidden.secret',
  folder: 'qualityReview.hidden.folder',
  reading: 'qualityReview.scanPhase.diff',
  staged: 'qualityReview.hidden.staged',
  lineEnds: 'qualityReview.hidden.lineEnds',
}

/** Lines that are read at once. */
const screenful = 40

/** The file that was chosen, with its changes and all that is known of them. */
export function CodeView({ snapshot, workspace }: CodeViewProps) {
  const { t } = useTranslation()
  const path = useReviewView(({ selected }) => selected)
  const change = changeOf(workspace, path)
  const text = change?.after ?? fileOf(snapshot, path)?.content ?? ''
  // Has to stay the same object while nothing changes: useOnceColored runs its effect for each new
  // one and stores it as state, so a fresh object per render would cause render after render.
  const next = useMemo((): ShownFile => {
    const { oldStart, newStart } = change?.hunks[0] ?? { oldStart: 0, newStart: 0 }
    return {
      path,
      change,
      text,
      language: languageOfPath(path),
      awaited: [
        { code: change?.before ?? '', lines: oldStart + screenful },
        { code: text, lines: newStart + screenful },
      ],
    }
  }, [path, change, text])
  // Called before the early returns, since hooks must run in the same order each time. The result
  // may still be the previous file, so its path can differ from the selected one.
  const file = useOnceColored(next)
  if (!path) return <EmptyState title={t('qualityReview.empty')} />
  const omission = omissionOf(workspace, path)
  if (omission) {
    return (
      <EmptyState
        title={<bdi>{path}</bdi>}
        description={`${t(`qualityReview.${omission.status}`)} · ${t(reasonTexts[omission.reason])}`}
      />
    )
  }
  // The key gives another path a fresh query, match and block, while new text under the same path
  // keeps them. Before the first file is ready nothing is drawn.
  return file && <FileCode key={file.path} {...{ snapshot, workspace, file }} />
}

/** Around a ring: after the last comes the first. */
const stepIn = (length: number, from: number, step: number) => (from + step + length) % length

function FileCode({ snapshot, workspace, file }: CodeViewProps & { file: ShownFile }) {
  const { t } = useTranslation()
  // Taken from the file on show and not from the workspace, which may already be ahead of it while
  // colours are awaited.
  const { change, text } = file
  const codeView = useReviewView((state) => state.codeView)
  const diffLayout = useReviewView((state) => state.diffLayout)
  // What is said of them stays where another comparison sees no change any more.
  const noted = useReviewProgressStore(
    useShallow(({ files }) =>
      files[file.path]?.findings.filter(({ side, line }) => change && !lineInHunk(change, side, line)),
    ),
  )
  // The shallow comparison above keeps the filtered findings the same array while its items are
  // the same; otherwise the rows would be rebuilt at every update of the store.
  const rows = useMemo(
    () => codeRows(change, text, codeView, diffLayout, noted),
    [change, text, codeView, diffLayout, noted],
  )
  const starts = useMemo(() => blockStarts(rows), [rows])
  // Only the last choice, which may lie past the end; the rest of the code uses the clamped block.
  // A choice of 4 with three blocks left becomes 2, and with none left 0.
  const [chosenBlock, setBlock] = useState(0)
  // An agent may have taken some back.
  const block = Math.max(0, Math.min(chosenBlock, starts.length - 1))
  const [query, setQuery] = useState('')
  const [match, setMatch] = useState(0)
  const matches = useMemo(() => matchingRows(rows, query), [rows, query])
  // Null while there are no rows, because the list is not rendered then.
  const list = useRef<CodeList>(null)

  // Goes to the first unread row of a block, or to its start when all of it is read. Needs a
  // change and a valid index into starts, which callers check first.
  function showBlock(next: number) {
    setBlock(next)
    // Read at the moment of the call, so that the component need not render again whenever a mark
    // changes.
    const { marks } = useReadMarks.getState()
    const start = starts[next]!
    const isNext = (row: CodeRow) => row.block === rows[start]!.block && !isRowRead(marks, change!, row)
    const unread = rows.findIndex(isNext)
    list.current?.show(unread < 0 ? start : unread, 'start')
  }

  // A caller that has just set a new query must pass its matches along, as the memoized ones still
  // belong to the old query until the next render.
  function showMatch(next: number, among = matches) {
    setMatch(next)
    if (among[next] !== undefined) list.current?.show(among[next], 'center')
  }

  const goOn = (step: 1 | -1) => {
    if (query) {
      // With three matches, a step back from the first gives (0 - 1 + 3) % 3 = 2, the last. A
      // query without matches does nothing and does not fall back to the changes.
      if (matches.length > 0) showMatch(stepIn(matches.length, match, step))
    } else if (starts.length > 0) showBlock(stepIn(starts.length, block, step))
  }

  /** Marks a change as read and goes on to the next, in the next file where it was the last. */
  function readOn() {
    if (!change || starts.length === 0) return
    markRead(change, block, true)
    // Unlike goOn this does not wrap around: after the last block the search moves on to other
    // files, and if none is found the view stays where it is.
    if (block + 1 < starts.length) return showBlock(block + 1)
    const next = nextUnread(useReadMarks.getState().marks, workspace, change.path)
    if (next) openFile(next)
  }

  // Repeats the conditions under which codeRows builds pairs; in any other case the rows have no
  // sides to draw.
  const isSplit = diffLayout === 'split' && codeView !== 'source' && change !== undefined
  return (
    <section className="kr-code-view">
      <FileHeader snapshot={snapshot} file={file}>
        <CodeTools
          isChanged={change !== undefined}
          query={query}
          count={query ? matches.length : starts.length}
          place={matches.length > 0 ? match + 1 : 0}
          onQuery={(next) => {
            setQuery(next)
            showMatch(0, matchingRows(rows, next))
          }}
          onStep={goOn}
        />
      </FileHeader>
      {isSplit && (
        <div className="kr-code-heads" dir="ltr">
          <span>{t('qualityReview.before')}</span>
          <span>{t('qualityReview.after')}</span>
        </div>
      )}
      {rows.length === 0 ? (
        <p className="kr-code-empty">{t('qualityReview.empty')}</p>
      ) : (
        <div className="kr-code-body">
          <HoverCardArea
            // Other rows have other heights.
            key={`${codeView} ${diffLayout}`}
          >
            <CodeRowList
              ref={list}
              {...{ snapshot, workspace, file, rows, starts, block, query }}
              isSplit={isSplit}
              onBlock={setBlock}
              onStep={goOn}
              onRead={readOn}
            />
          </HoverCardArea>
          {change && starts.length > (codeView === 'changes' ? 1 : 0) && (
            <ChangeMap {...{ change, starts, block }} rowCount={rows.length} onBlock={showBlock} />
          )}
        </div>
      )}
    </section>
  )
}
