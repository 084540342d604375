/*
 * Shows a change that is already in the document, with a button to take it back and one to close
 * the pane. Both texts first go through comparable, which gives two JSON documents the same layout
 * and leaves other pairs as they are. The outcome, with its language, goes straight to the diff
 * editor as props. What happens on a revert or a close is up to the caller's callbacks; the pane
 * keeps no state of its own.
 */
import { applyEdits, format, type ParseError, parse } from 'jsonc-parser'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { GoneList } from '../../ui-kit/gone-list'
import { IconButton } from '../../ui-kit/icon-button'
import { FileCheck2, Info, RotateCcw, X } from '../../ui-kit/icons'
import { maxAnalysedLength } from '../engine/editor-mode'
import type { editor } from '../monaco/monaco'
import { DiffCodeEditor } from './diff-code-editor'

export interface PatchDiffPaneProps {
  /** What the change does, in a few words. */
  summary: string
  /** The document before and after the change. */
  base: string
  result: string
  /** What it has deleted. */
  gone?: readonly string[]
  onRevert: () => void
  revertDisabled?: boolean
  /**
   * It replaces the button's usual title and also stands above the texts as a status. It doesn't
   * disable the button: that takes revertDisabled.
   */
  revertHint?: string
  onClose: () => void
}

/**
 * Kept outside the component, so that every render hands the editor the same object.
 */
const options: editor.IDiffEditorOptions = {
  fontSize: 12,
  hideUnchangedRegions: { enabled: true, contextLineCount: 3 },
  lineNumbersMinChars: 3,
  renderSideBySideInlineBreakpoint: 800,
}

/** The change that the assistant has just applied to the document. */
export function PatchDiffPane({
  summary,
  base,
  result,
  gone = [],
  onRevert,
  revertDisabled,
  revertHint,
  onClose,
}: PatchDiffPaneProps) {
  const { t } = useTranslation()
  // Parsing and formatting two whole documents is too much for each render, so it is done again
  // only when one of the texts changes.
  const texts = useMemo(() => comparable(base, result), [base, result])
  return (
    <section className="kr-patch-diff" aria-label={t('patchDiff.appliedChangeDiff')}>
      <header>
        <FileCheck2 size={16} aria-hidden />
        <strong>{summary || t('patchDiff.appliedChange')}</strong>
        <span className="kr-patch-diff-badge">{t('patchDiff.appliedBadge')}</span>
        <Button
          size="xs"
          leadingIcon={<RotateCcw />}
          disabled={revertDisabled}
          title={revertHint || t('patchDiff.revertHint')}
          onClick={onRevert}
        >
          {t('patchDiff.revert')}
        </Button>
        <IconButton icon={<X />} label={t('patchDiff.closeDiff')} onClick={onClose} />
      </header>
      {/* Above the texts: below them nobody would see why the button does nothing. */}
      {revertHint && (
        <p role="status">
          <Info size={14} aria-hidden />
          {revertHint}
        </p>
      )}
      <GoneList parts={gone} />
      <DiffCodeEditor {...texts} options={options} />
    </section>
  )
}

/** Two JSON texts in one layout, so that only real differences show; anything else as written. */
function comparable(base: string, result: string) {
  // Length alone doesn't decide: a long text without a line break in its first 1000 characters,
  // such as minified JSON, would be compared as one huge line, so it still goes through the
  // formatter.
  const isLaidOut = (text: string) => text.length > maxAnalysedLength && text.slice(0, 1000).includes('\n')
  // Both must be laid out to skip the work. If only one is, both are formatted, or else their
  // layouts would differ.
  if (isLaidOut(base) && isLaidOut(result)) return { original: base, modified: result, language: 'yaml' }
  const layout = [base, result].map(jsonLayout)
  const [original, modified] = layout
  // If either side is no JSON, both stay as written; one formatted side against a raw one would
  // show differences of layout only.
  return original === undefined || modified === undefined
    ? { original: base, modified: result, language: 'yaml' }
    : { original, modified, language: 'json' }
}

function jsonLayout(text: string): string | undefined {
  const errors: ParseError[] = []
  const value = parse(text, errors, { disallowComments: true })
  // The parser collects errors and doesn't throw, so they have to be checked here; a comment
  // counts as one. An empty text and the bare values null, 0, false and "" are also left as
  // written.
  if (errors.length > 0 || !value) return undefined
  // format answers edits, not a text, so they are applied here. The fixed line ending and the trim
  // keep CRLF or a last line break from counting as a change: {"a":1} becomes three lines, with
  // "a" indented by two spaces.
  return applyEdits(text, format(text, undefined, { insertSpaces: true, tabSize: 2, eol: '\n' })).trim()
}
