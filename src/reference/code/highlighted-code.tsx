import { useEffect, useState } from 'react'
import { visiblePieces } from '../../base/hidden-characters'
import { timedWorker } from '../../platform/timed-worker'
import { classNames } from '../../ui-kit/class-names'
import type { HighlightJob } from './highlight.worker'
import { cachedHtml, cacheHtml, codeKey } from './highlight-cache'
import './highlighted-code.css'

const longestColoredCode = 50_000

/** A long example takes a tenth of a second, too much for somebody who scrolls. */
const highlight = timedWorker<HighlightJob, string | null>(
  () => new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module', name: 'highlight' }),
  10_000,
)

/** An example is somebody else's text: what turns its direction or can't be seen is named. */
const shownCode = (code: string, named = (name: string) => name) =>
  visiblePieces(code)
    .map((piece) => (typeof piece === 'string' ? piece : named(piece.code)))
    .join('')

interface HighlightedCodeProps {
  code: string
  language: string
  className?: string
}

/** Code in colour as soon as there is some; both themes are in the same HTML. */
export function HighlightedCode({ code, language, className }: HighlightedCodeProps) {
  const key = codeKey(code, language)
  const [latest, setLatest] = useState<{ key: string; html: string }>()
  const html = cachedHtml(key) ?? (latest?.key === key ? latest.html : undefined)

  useEffect(() => {
    if (html !== undefined || code.length > longestColoredCode) return
    const unwanted = new AbortController()
    highlight({ code, language }, unwanted.signal).then(
      (colored) => {
        if (unwanted.signal.aborted || colored === null) return
        const html = shownCode(colored, (name) => `<mark dir="ltr">${name}</mark>`)
        cacheHtml(key, html)
        setLatest({ key, html })
      },
      // It stays readable without colours.
      () => {},
    )
    return () => unwanted.abort()
  }, [html, code, language, key])

  if (html !== undefined) {
    return (
      <div
        className={classNames('kre-oas-highlighted-code', className)}
        dangerouslySetInnerHTML={{ __html: html }}
      />
    )
  }
  return (
    <pre className={classNames('kre-oas-highlighted-code kre-oas-code-plain', className)}>
      <code>{shownCode(code)}</code>
    </pre>
  )
}
