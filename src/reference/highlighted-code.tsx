/*
 * Shows code plainly at first and replaces it with highlighted HTML once that has been made. The
 * result goes into a cache shared beyond this component and into its own state, which triggers the
 * new rendering.
 */
import { useEffect, useState } from 'react'
import { classNames } from '../ui-kit/class-names'
import { highlightHtml } from '../ui-kit/highlight/highlighter'
import { cachedHtml, cacheHtml, codeKey } from './highlight-cache'

/**
 * Longer code stays plain unless the cache already has its HTML.
 */
const longestColoredCode = 50_000

interface HighlightedCodeProps {
  code: string
  language: string
  className?: string
}

/** Code in colour as soon as there is some; both themes are in the same HTML. */
export function HighlightedCode({ code, language, className }: HighlightedCodeProps) {
  const key = codeKey(code, language)
  const [latest, setLatest] = useState<{ key: string; html: string }>()
  // State may still hold the HTML of earlier code, so its key must match the present one.
  const html = cachedHtml(key) ?? (latest?.key === key ? latest.html : undefined)

  useEffect(() => {
    if (html !== undefined || code.length > longestColoredCode) return
    // Cleared when the code changes or the component goes, so a late result is dropped.
    let isCurrent = true
    highlightHtml(code, language).then((colored) => {
      if (!isCurrent || colored === null) return
      cacheHtml(key, colored)
      setLatest({ key, html: colored })
    })
    return () => {
      isCurrent = false
    }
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
      <code>{code}</code>
    </pre>
  )
}
