/*
 * Prints the schema as JSON beside the form, marks the lines that differ from an earlier text, and
 * offers a button to copy it. The schema becomes text, `useBaseline` picks the text to compare
 * with, and `schemaLineDiff` yields the lines to draw. Only the lines near the visible part are
 * rendered, between two spacers.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import type { Schema } from '../../openapi/document'
import { appToaster } from '../../ui-kit/app-toaster'
import { Button } from '../../ui-kit/button'
import { copyText } from '../../ui-kit/copy-text'
import { Check, Copy } from '../../ui-kit/icons'
import { useVirtualRows } from '../../ui-kit/tree/use-virtual-rows'
import { useDesignerLabels } from '../labels/designer-labels'
import { schemaLineDiff } from '../model/line-diff'
import { valueToText } from '../model/value-text'
import { useDesigner } from './designer-context'

/**
 * In milliseconds. It ends a burst of edits, and is also how long the copy button and its toast
 * report success.
 */
const pause = 1400
/**
 * In pixels. The spacers are computed from it, so it has to match the height at which a line is
 * drawn.
 */
const lineHeight = 18

/** The schema as JSON, with the lines marked that the latest edits changed. */
export function SchemaPreview({ schema, path }: { schema: Schema; path: readonly string[] }) {
  const labels = useDesignerLabels()
  const { document } = useDesigner()
  // An empty text is replaced by the label, which is then also what gets compared and copied.
  const text = useMemo(
    () => valueToText(schema, 2, document) || labels.previewUnavailable,
    [schema, document, labels],
  )
  const baseline = useBaseline(text)
  const lines = useMemo(() => schemaLineDiff(baseline, text), [baseline, text])
  const box = useRef<HTMLPreElement>(null)
  const { start, end, measure } = useVirtualRows(box, lines.length, lineHeight)
  // Dots inside a part become separators too: `['a', 'b.c']` reads "a / b / c". An empty path
  // shows the label for the root.
  const place = path.join(' / ').replaceAll('.', ' / ') || labels.previewRoot
  return (
    <aside className="InlineSchemaEditor_previewPane">
      <header>
        <div>
          <h4>{labels.generatedSchema}</h4>
          <p title={place}>{place}</p>
        </div>
        <CopyButton text={text} />
      </header>
      <pre ref={box} onScroll={measure}>
        <div style={{ height: start * lineHeight }} />
        {lines.slice(start, end).map(({ kind, value }, at) => (
          <code key={start + at} data-kind={kind}>
            {value || ' '}
          </code>
        ))}
        <div style={{ height: (lines.length - end) * lineHeight }} />
      </pre>
    </aside>
  )
}

/** The text before the latest burst of edits, or the burst before that one while edits go on. */
function useBaseline(text: string): string {
  // `settled` is the text after the last finished burst, `baseline` the one before it. Starting
  // from A, an edit to B compares A with B, also after the pause. A further edit to C compares A
  // with C until the pause ends, then B with C.
  const [{ baseline, settled }, setState] = useState({ baseline: text, settled: text })
  useEffect(() => {
    // Settling changes `settled` and runs this effect again. Without the return, a second timer
    // would make the baseline equal to the text and wipe the marks.
    if (text === settled) return
    const timer = setTimeout(() => setState({ baseline: settled, settled: text }), pause)
    // Each new text restarts the wait, so edits less than `pause` apart count as one burst.
    return () => clearTimeout(timer)
  }, [text, settled])
  return baseline
}

function CopyButton({ text }: { text: string }) {
  const labels = useDesignerLabels()
  const [isCopied, setIsCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Stops a pending reset when the button goes away.
  useEffect(() => () => clearTimeout(timer.current), [])

  async function copy() {
    // If copying did not succeed, neither the button nor a toast claims it did.
    if (!(await copyText(text))) return
    // Copying again within the pause starts it anew; the earlier timer would otherwise end the
    // "copied" state too soon.
    clearTimeout(timer.current)
    setIsCopied(true)
    // The last argument is handed to `setIsCopied` when the time is up.
    timer.current = setTimeout(setIsCopied, pause, false)
    appToaster.create({
      id: 'schema-copied',
      title: labels.copiedSchemaJson,
      type: 'success',
      duration: pause,
    })
  }
  return (
    <Button size="xs" leadingIcon={isCopied ? <Check /> : <Copy />} onClick={() => void copy()}>
      {isCopied ? labels.copied : labels.copy}
    </Button>
  )
}
