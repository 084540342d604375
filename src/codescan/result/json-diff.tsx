/*
 * Writes two values as indented JSON and shows them in a diff editor under two headings. A
 * boundary around the editor shows a placeholder while it loads.
 */
import { useTranslation } from 'react-i18next'
import { DiffCodeEditor } from '../../editor'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { DiffPlaceholder } from '../../ui-kit/placeholders'
import './json-diff.css'

interface JsonDiffProps {
  before: unknown
  after: unknown
  /** What the right side is. */
  afterLabel: string
}

/**
 * Outside the component, so each render passes the same object. The inline view is off because
 * both columns must stay under their headings; long unchanged stretches fold away except for three
 * lines of context.
 */
const options = {
  useInlineViewWhenSpaceIsLimited: false,
  hideUnchangedRegions: { enabled: true, contextLineCount: 3 },
  wordWrap: 'on',
  folding: false,
  glyphMargin: false,
  lineNumbersMinChars: 3,
} as const

/** Two states of a part of a document, side by side. */
export function JsonDiff({ before, after, afterLabel }: JsonDiffProps) {
  const { t } = useTranslation()
  return (
    <div className="kr-json-diff">
      <strong>{t('codeScan.beforeCompletion')}</strong>
      <strong>{afterLabel}</strong>
      <ChunkErrorBoundary
        scope="scan-ai-preview"
        loading={<DiffPlaceholder label={t('scanFlow.loadingPreview')} />}
      >
        <DiffCodeEditor
          original={textOf(before)}
          modified={textOf(after)}
          language="json"
          options={options}
        />
      </ChunkErrorBoundary>
    </div>
  )
}

/**
 * `JSON.stringify(undefined)` gives `undefined` and not a string, so a missing value is written as
 * `null`.
 */
const textOf = (value: unknown) => JSON.stringify(value ?? null, null, 2)
