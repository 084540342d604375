/*
 * Lists the problems of an editor's text and offers the fixes that the engine knows. What is
 * counted and listed comes from the markers in the code editor component, which the panel follows
 * through their change event. The findings come from the owner and only add advice and edits to a
 * marker that says the same at the same place. Locating therefore works for each row, while fixing
 * needs a matching finding with edits and a text that hasn't changed since.
 */
import { useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import { ChevronUp, CircleAlert, TriangleAlert } from '../../ui-kit/icons'
import type { Analysis } from '../engine/diagnostics/analyse'
import type { EditorDiagnostic } from '../engine/diagnostics/diagnostic'
import type { EditorMode } from '../engine/editor-mode'
import { editor, MarkerSeverity, Range } from '../monaco/monaco'

interface DiagnosticsPanelProps {
  instance: editor.IStandaloneCodeEditor
  mode: EditorMode
  /**
   * An analysis doesn't report 'Checking' itself; the owner passes it.
   */
  status: Analysis['status'] | 'Checking'
  findings: EditorDiagnostic[]
  /** False while the text differs from the one that the findings are about. */
  canFix: boolean
}

/**
 * With satisfies, a new status without a text fails to compile, while the keys keep their literal
 * types for the translation.
 */
const statusTexts = {
  Checking: 'editorDiagnostics.checking',
  Checked: 'editorDiagnostics.noIssues',
  'Syntax checked': 'editorDiagnostics.syntax',
  'Language diagnostics': 'editorDiagnostics.language',
  'Validation unavailable': 'editorDiagnostics.unavailable',
} satisfies Record<DiagnosticsPanelProps['status'], string>

/** The strip under an editor: how many issues, and a list that leads to each and fixes what it safely can. */
export function DiagnosticsPanel({ instance, mode, status, findings, canFix }: DiagnosticsPanelProps) {
  const { t } = useTranslation()
  const markers = useMarkers(instance)
  // Stays true when the last marker disappears. The list is hidden then, and opens again by itself
  // with the next marker.
  const [open, setOpen] = useState(false)
  const summaryId = useId()
  // Infos and hints are in neither count, though they do get a row in the list.
  const errors = markers.filter(({ severity }) => severity === MarkerSeverity.Error).length
  const warnings = markers.filter(({ severity }) => severity === MarkerSeverity.Warning).length

  return (
    <>
      <div className="kre-diagnostics-bar">
        <span id={summaryId} role="status" className="kre-diagnostics-summary">
          {errors > 0 && (
            <span className="kre-diagnostics-error">
              <CircleAlert size={14} aria-hidden />
              {t('editorDiagnostics.error')} ({errors})
            </span>
          )}
          {warnings > 0 && (
            <span className="kre-diagnostics-warning">
              <TriangleAlert size={14} aria-hidden />
              {t('editorDiagnostics.warning')} ({warnings})
            </span>
          )}
          {errors + warnings === 0 && (
            <span className={status === 'Checked' ? 'kre-diagnostics-ok' : undefined}>
              {t(statusTexts[status])}
            </span>
          )}
        </span>
        <span className="kre-diagnostics-spacer" />
        {markers.length > 0 && (
          <button
            type="button"
            className="kre-diagnostics-toggle"
            aria-label={t('editorDiagnostics.toggle')}
            aria-describedby={summaryId}
            aria-expanded={open}
            title={t(open ? 'editorDiagnostics.collapse' : 'editorDiagnostics.expand')}
            onClick={() => setOpen(!open)}
          >
            <ChevronUp size={14} className={`kre-diagnostics-chevron ${open ? 'open' : ''}`} aria-hidden />
          </button>
        )}
        <span className="kre-language-badge">{mode.toUpperCase()}</span>
      </div>
      {open && markers.length > 0 && (
        <section
          className="kre-diagnostics-panel"
          aria-label={t('editorDiagnostics.diagnostics')}
          onKeyDown={({ key }) => {
            // Key events bubble up from the buttons of the rows. Closing removes the focused
            // button, so the focus has to be given to the editor, or the keyboard user would lose
            // their place.
            if (key !== 'Escape') return
            setOpen(false)
            instance.focus()
          }}
        >
          <ul className="kre-diagnostics-list">
            {markers.map((marker, index) => (
              <DiagnosticsItem
                key={`${marker.startLineNumber}:${marker.startColumn}:${index}`}
                instance={instance}
                marker={marker}
                finding={findings.find((finding) => isAbout(finding, marker))}
                canFix={canFix}
              />
            ))}
          </ul>
        </section>
      )}
    </>
  )
}

/**
 * One row of the list. Place and message are the marker's; the finding is optional, as markers of
 * other language services usually have none.
 */
function DiagnosticsItem({
  instance,
  marker,
  finding,
  canFix,
}: {
  instance: editor.IStandaloneCodeEditor
  marker: editor.IMarker
  finding?: EditorDiagnostic
  canFix: boolean
}) {
  const { t } = useTranslation()
  const isError = marker.severity === MarkerSeverity.Error
  const Icon = isError ? CircleAlert : TriangleAlert
  // Shared by the message and the Locate button. The focus goes to the editor at the end, so one
  // can type at the problem right away.
  const locate = () => {
    const position = { lineNumber: marker.startLineNumber, column: marker.startColumn }
    instance.setPosition(position)
    instance.revealLineInCenter(position.lineNumber)
    instance.focus()
  }
  // Edits count their offsets in the analysed text. After further typing they would hit other
  // characters, so they are dropped here, which disables the button as well.
  const edits = canFix ? finding?.edits : undefined

  return (
    <li className="kre-diagnostics-item">
      <span
        className={`kre-diagnostics-item-icon ${isError ? 'kre-diagnostics-error' : 'kre-diagnostics-warning'}`}
      >
        <Icon size={14} aria-hidden />
      </span>
      <button type="button" className="kre-diagnostics-item-text" onClick={locate}>
        {marker.message}{' '}
        {finding?.fix && <span className="kre-diagnostics-item-advice">{said(finding.fix)}</span>}
      </button>
      <span className="kre-diagnostics-item-location">
        {t('editorDiagnostics.position', { line: marker.startLineNumber, column: marker.startColumn })}
      </span>
      <span className="kre-diagnostics-item-actions">
        <button type="button" className="kre-diagnostics-btn kre-diagnostics-btn-locate" onClick={locate}>
          {t('editorDiagnostics.locate')}
        </button>
        <button
          type="button"
          className="kre-diagnostics-btn kre-diagnostics-btn-fix"
          disabled={!edits}
          title={t(edits ? 'editorDiagnostics.applyFix' : 'editorDiagnostics.noFix')}
          onClick={() => edits && applyFix(instance, edits)}
        >
          {t('editorDiagnostics.fix')}
        </button>
      </span>
    </li>
  )
}

const isAbout = (finding: EditorDiagnostic, marker: editor.IMarker) =>
  said(finding.message) === marker.message &&
  finding.line === marker.startLineNumber &&
  finding.column === marker.startColumn

/**
 * Applies all edits of one finding as a single step. The undo stops on both sides keep it apart
 * from what was typed before and after, so one undo takes back the fix and nothing else.
 */
function applyFix(instance: editor.IStandaloneCodeEditor, edits: NonNullable<EditorDiagnostic['edits']>) {
  const model = instance.getModel()!
  instance.pushUndoStop()
  // All offsets are turned into positions before the first edit is applied, so they all refer to
  // the same text and need no correction for each other. The ranges must not overlap. A length of
  // 0 inserts, and empty content deletes.
  instance.executeEdits(
    'schema-editor-fix',
    edits.map(({ offset, length, content }) => ({
      range: Range.fromPositions(model.getPositionAt(offset), model.getPositionAt(offset + length)),
      text: content,
    })),
  )
  instance.pushUndoStop()
  instance.focus()
}

/** All markers of the editor's text, also those of the component's own language services, in reading order. */
function useMarkers(instance: editor.IStandaloneCodeEditor): editor.IMarker[] {
  const [markers, setMarkers] = useState<editor.IMarker[]>([])
  useEffect(() => {
    // Markers are filed under the address of the model, which is read once per instance. Without a
    // model there is nothing to follow, and the list stays empty.
    const resource = instance.getModel()?.uri
    if (!resource) return
    const read = () =>
      setMarkers(
        editor
          .getModelMarkers({ resource })
          .sort((a, b) => a.startLineNumber - b.startLineNumber || a.startColumn - b.startColumn),
      )
    // The event only tells of later changes, so markers that are already there have to be read
    // now.
    read()
    const changes = editor.onDidChangeMarkers((resources) => {
      // The event covers every model of the page. Addresses are compared as strings, since equal
      // ones may be different objects.
      if (resources.some((each) => each.toString() === resource.toString())) read()
    })
    return () => changes.dispose()
  }, [instance])
  return markers
}
