import { useEffect, useEffectEvent, useState } from 'react'
import { i18n } from '../../locales/i18n'
import type { AnalyseRequest, Analysis } from '../engine/diagnostics/analyse'
import type { EditorDiagnostic } from '../engine/diagnostics/diagnostic'
import { maxAnalysedLength } from '../engine/editor-mode'
import { movedRanges } from '../engine/moved-ranges'
import { textOf } from '../monaco/model-text'
import { editor, MarkerSeverity } from '../monaco/monaco'
import { editorRange } from './editor-range'
import { saidMarker } from './said-marker'
import type { EditorSession } from './use-editor-session'

const markerOwner = 'schema-editor'

/** A large text takes a moment to read. */
const largeDelay = 1000

/** How long a new mistake waits that may be none once the line or the object is written. */
const unfinishedDelay = 1500

const unavailable: Analysis = { status: 'Validation unavailable', diagnostics: [] }

const nameOf = ({ path, message }: EditorDiagnostic) => JSON.stringify([path, message])

const marker = (diagnostic: EditorDiagnostic): editor.IMarkerData => ({
  message: diagnostic.message,
  severity: diagnostic.severity === 'error' ? MarkerSeverity.Error : MarkerSeverity.Warning,
  source: diagnostic.source,
  ...editorRange(diagnostic),
})

interface DiagnosticsSettings extends Omit<AnalyseRequest, 'text'> {
  enabled: boolean
  /** Milliseconds of quiet before a pass. */
  delay: number
  onDiagnostics?: (diagnostics: EditorDiagnostic[]) => void
}

/** Checks an editor's text whenever it rests, and marks what is wrong. */
export function useDiagnostics(
  session: EditorSession | null,
  { enabled, delay, mode, schema, check, onDiagnostics }: DiagnosticsSettings,
) {
  const [status, setStatus] = useState<Analysis['status'] | 'Checking'>('Checking')
  const [findings, setFindings] = useState<EditorDiagnostic[]>([])
  /** Whether the findings are about exactly the present text. */
  const [isCurrent, setIsCurrent] = useState(false)
  const report = useEffectEvent((diagnostics: EditorDiagnostic[]) => onDiagnostics?.(diagnostics))

  useEffect(() => {
    const model = session?.instance.getModel()
    if (!session || !model) return
    let known: Set<string> | undefined
    let shown: EditorDiagnostic[] = []
    const mark = () => editor.setModelMarkers(model, markerOwner, shown.map(marker).map(saidMarker))
    const place = (diagnostics: EditorDiagnostic[]) => {
      shown = diagnostics
      mark()
      setFindings(diagnostics)
    }
    const show = (diagnostics: EditorDiagnostic[]) => {
      known = new Set(diagnostics.map(nameOf))
      place(diagnostics)
      setIsCurrent(true)
      report(diagnostics)
    }
    if (!enabled) return show([])

    let over = false
    const isUnfinished = (diagnostic: EditorDiagnostic) =>
      known?.has(nameOf(diagnostic)) === false &&
      (diagnostic.isMissing || diagnostic.line === session.instance.getPosition()?.lineNumber)
    const isLarge = () => model.getValueLength() > maxAnalysedLength
    const pass = async () => {
      const version = model.getVersionId()
      const text = textOf(model)
      const analysis = await session.engine
        .ask('analyse', { text, mode, schema, check })
        .catch(() => unavailable)
      if (!analysis || over || model.getVersionId() !== version) return
      const { diagnostics } = analysis
      const unfinished = diagnostics.filter(isUnfinished)
      // A mistake that waits is not yet shown, but it is no clean text either.
      setStatus(unfinished.length > 0 ? 'Checking' : analysis.status)
      // While a line can't be read nothing is known about the others: they keep their marks.
      if (!unfinished.some(({ semanticPath }) => !semanticPath))
        show(diagnostics.filter((each) => !unfinished.includes(each)))
      if (unfinished.length > 0) timer = setTimeout(show, unfinishedDelay, diagnostics)
    }
    setStatus('Checking')
    i18n.on('languageChanged', mark)
    let timer = setTimeout(pass)
    const changes = model.onDidChangeContent((event) => {
      setIsCurrent(false)
      const moved = movedRanges(shown, event.changes)
      if (moved !== shown) place(moved)
      clearTimeout(timer)
      timer = setTimeout(pass, isLarge() ? largeDelay : delay)
    })
    return () => {
      over = true
      clearTimeout(timer)
      changes.dispose()
      i18n.off('languageChanged', mark)
    }
  }, [session, enabled, delay, mode, schema, check])

  return { status, findings, isCurrent }
}
