/*
 * Compares two texts in a diff editor that lags behind its props. New props only start a timer;
 * when they have stood still for the pause, they are copied into the state that the editor shows.
 * The editor hands its instance back when it mounts, and the two arrow buttons use it to go from
 * change to change. Whether the texts are equal is judged by the props themselves, so that message
 * doesn't wait.
 */
import { memo, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { ArrowDown, ArrowUp, Columns2 } from '../../ui-kit/icons'
import type { editor } from '../monaco/monaco'
import { DiffCodeEditor } from './diff-code-editor'

/** Quiet time before a change is compared, so that fast typing doesn't compare on every key. */
const pause = 180

interface SpecDiffViewProps {
  original: string
  modified: string
}

/** Compares two YAML versions of a document, or of one operation. */
export const SpecDiffView = memo(function SpecDiffView({ original, modified }: SpecDiffViewProps) {
  const { t } = useTranslation()
  // What the editor shows now. It starts with the first props, so the first comparison appears at
  // once.
  const [texts, setTexts] = useState({ original, modified })
  const [sideBySide, setSideBySide] = useState(false)
  // Null until the editor has mounted; the arrow buttons are disabled for as long.
  const [instance, setInstance] = useState<editor.IStandaloneDiffEditor | null>(null)

  useEffect(() => {
    // It also runs after the first render, when the state already holds these texts. Answering the
    // same object then spares a render, as React skips a state that hasn't changed.
    const timer = setTimeout(
      () =>
        setTexts((shown) =>
          shown.original === original && shown.modified === modified ? shown : { original, modified },
        ),
      pause,
    )
    // Each new text cancels the timer of the one before, so only the last of a burst is compared:
    // with keys at 0, 100 and 200 ms, that is at 380 ms. It also stops the timer when the view
    // goes away.
    return () => clearTimeout(timer)
  }, [original, modified])

  // The object changes only with the layout, so a render caused by typing hands the editor the
  // same options.
  const options = useMemo<editor.IDiffEditorOptions>(
    () => ({
      renderSideBySide: sideBySide,
      lineNumbers: sideBySide ? 'on' : 'off',
      lineNumbersMinChars: 3,
      lineDecorationsWidth: sideBySide ? 10 : 18,
      useInlineViewWhenSpaceIsLimited: false,
      hideUnchangedRegions: { enabled: true, contextLineCount: 3, minimumLineCount: 5, revealLineCount: 10 },
      diffWordWrap: 'on',
      maxComputationTime: 500,
      folding: false,
      glyphMargin: false,
      guides: { indentation: false },
      padding: { top: 12, bottom: 12 },
      renderLineHighlight: 'none',
      scrollbar: {
        alwaysConsumeMouseWheel: false,
        horizontalScrollbarSize: 6,
        verticalScrollbarSize: 6,
      },
    }),
    [sideBySide],
  )

  // This has to stay below the hooks, since React needs them to run in the same order on every
  // render.
  if (original === modified)
    return (
      <p role="status" className="kr-spec-diff-same">
        {t('changes.noChanges')}
      </p>
    )
  return (
    <div className="kr-spec-diff">
      <div className="kr-spec-diff-toolbar">
        <Button
          variant="ghost"
          size="xs"
          leadingIcon={<Columns2 />}
          aria-pressed={sideBySide}
          onClick={() => setSideBySide(!sideBySide)}
        >
          {t('specDiff.sideBySide')}
        </Button>
        <div>
          <IconButton
            size="xs"
            icon={<ArrowUp />}
            label={t('specDiff.previous')}
            disabled={!instance}
            onClick={() => instance?.goToDiff('previous')}
          />
          <IconButton
            size="xs"
            icon={<ArrowDown />}
            label={t('specDiff.next')}
            disabled={!instance}
            onClick={() => instance?.goToDiff('next')}
          />
        </div>
      </div>
      <DiffCodeEditor
        {...texts}
        language="yaml"
        height="clamp(280px, 52vh, 600px)"
        options={options}
        onMount={setInstance}
      />
    </div>
  )
})
