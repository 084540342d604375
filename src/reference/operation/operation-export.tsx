/*
 * Offers an operation as Markdown, to copy or to view in a drawer. `OperationExport` prepares a
 * `build` function from everything the text depends on, and `ExportBar` calls it only when a
 * button asks. A new `build` means another text, so the bar is then mounted afresh and forgets its
 * old state.
 */
import { useMemo, useState } from 'react'
import { withoutSecretsOfPage } from '../../platform/secrets-of-page'
import { Button } from '../../ui-kit/button'
import { Check, FileText, Sparkles } from '../../ui-kit/icons'
import { TextArea } from '../../ui-kit/text-area'
import { useCopy } from '../../ui-kit/use-copy'
import { useCodePreferences } from '../code/code-preferences'
import { ViewerDrawer } from '../drawer'
import { useExactDigits } from '../exact-digits'
import { useMessages, useText } from '../localization'
import { buildOperationMarkdown } from '../model/markdown/operation-markdown'
import type { ReferenceOperation } from '../model/operations'
import { useViewedDocument } from '../viewed-document'
import { MethodLabel } from './method-label'
import './operation-export.css'

interface OperationExportProps {
  operation: ReferenceOperation
  serverUrl: string
}

/** Hands the operation to an assistant, or to a reader, as Markdown. */
export function OperationExport({ operation, serverUrl }: OperationExportProps) {
  const document = useViewedDocument()
  const messages = useMessages()
  const exact = useExactDigits()
  const { language, client } = useCodePreferences()
  // The memo holds a function, not the text. Its identity stands for the inputs: it changes when
  // one of them does, and the bar below relies on that.
  const build = useMemo(
    () => async () => {
      const options = { language, client, messages }
      // Secrets are taken out last, from the finished text, so nothing that an earlier step writes
      // escapes the replacement.
      return withoutSecretsOfPage(exact(buildOperationMarkdown(document, operation, serverUrl, options)))
    },
    [document, operation, serverUrl, language, client, messages, exact],
  )
  // What was opened or copied before says nothing about another text: the bar begins anew.
  const [bar, setBar] = useState({ build, generation: 0 })
  // Setting state while rendering makes React render again at once, before the children. The next
  // pass finds the same `build`, which ends the loop. The counter exists because a function cannot
  // serve as a key.
  if (bar.build !== build) setBar({ build, generation: bar.generation + 1 })
  return <ExportBar key={bar.generation} operation={operation} build={build} />
}

interface ExportBarProps {
  operation: ReferenceOperation
  /** Fails when no program can be written. */
  build: () => Promise<string>
}

function ExportBar({ operation, build }: ExportBarProps) {
  const text = useText()
  // The text in the drawer; undefined means closed, so even an empty text would open it.
  const [opened, setOpened] = useState<string>()
  const [hasFailed, setHasFailed] = useState(false)
  const [isCopying, setIsCopying] = useState(false)
  const { outcome, copy } = useCopy(3000)

  // Turns a failure into undefined and a message, so callers need no `try`. A later success clears
  // the message.
  async function tryBuild(): Promise<string | undefined> {
    try {
      const markdown = await build()
      setHasFailed(false)
      return markdown
    } catch {
      setHasFailed(true)
      return undefined
    }
  }

  async function copyMarkdown() {
    // Not disabled meanwhile: that would take the focus away.
    if (isCopying) return
    setIsCopying(true)
    // With the drawer open, the very text on show is copied; otherwise it is built first.
    const markdown = opened ?? (await tryBuild())
    if (markdown !== undefined) await copy(markdown)
    setIsCopying(false)
  }

  const isCopied = outcome === 'copied'
  // A failed build takes precedence over a failed copy.
  const problem = hasFailed
    ? 'Unable to export this operation.'
    : outcome === 'failed' && 'Copy failed. Open Markdown to copy manually.'
  // A problem is visible to all, a success only to screen readers, as the button already shows it.
  const status = (
    <p role="status" className={problem ? 'kre-oas-export-problem' : 'kre-oas-for-screen-readers'}>
      {problem ? text(problem) : isCopied && text('Copied!')}
    </p>
  )
  // Used in both the bar and the drawer, so the two share one state.
  const copyButton = (
    <Button
      size="xs"
      variant="ghost"
      className={isCopied ? 'is-copied' : undefined}
      leadingIcon={isCopied ? <Check /> : <Sparkles />}
      aria-busy={isCopying}
      onClick={copyMarkdown}
    >
      {text(isCopied ? 'Copied!' : 'Copy for LLM')}
    </Button>
  )
  return (
    <>
      <fieldset className="kre-oas-export" aria-label={text('Export operation')}>
        {copyButton}
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<FileText />}
          onClick={async () => setOpened(await tryBuild())}
        >
          {text('View as Markdown')}
        </Button>
      </fieldset>
      {opened === undefined && status}
      <ViewerDrawer
        open={opened !== undefined}
        onClose={() => setOpened(undefined)}
        label="Markdown"
        side="right"
        className="kre-oas-markdown-drawer"
      >
        <div className="kre-oas-endpoint">
          <MethodLabel method={operation.method} />
          <code title={operation.path}>{operation.path}</code>
          {copyButton}
        </div>
        <TextArea readOnly aria-label={text('Operation Markdown')} value={opened} />
        {status}
      </ViewerDrawer>
    </>
  )
}
