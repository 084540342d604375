import { type MouseEvent, useMemo, useSyncExternalStore } from 'react'
import { classNames } from '../class-names'
import { loadedGrammars, onGrammarLoaded } from '../highlight/highlighter'
import { type MarkdownOptions, renderMarkdown } from './render-markdown'
import './markdown.css'

interface MarkdownProps extends MarkdownOptions {
  text: string
  className?: string
}

export function Markdown({ text, className, math, codeHighlight = true }: MarkdownProps) {
  // Only a text with code has a reason to be drawn again.
  const hasCode = codeHighlight && /```|~~~/.test(text)
  const grammars = useSyncExternalStore(onGrammarLoaded, () => (hasCode ? loadedGrammars() : 0))
  // Anew for each grammar: it may colour more.
  const html = useMemo(() => {
    try {
      return renderMarkdown(text, { math, codeHighlight })
    } catch {
      return null
    }
  }, [text, math, codeHighlight, grammars])

  const look = { className: classNames('kr-markdown', className), dir: 'auto' }
  if (html === null) return <div {...look}>{text}</div>
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the clicks of its links
    <div {...look} onClick={followFragment} dangerouslySetInnerHTML={{ __html: html }} />
  )
}

/** A link to a heading scrolls there; the page's own address belongs to the application. */
function followFragment(event: MouseEvent<HTMLElement>) {
  const link = (event.target as Element).closest('a')
  if (!link?.getAttribute('href')?.startsWith('#')) return
  event.preventDefault()
  const headings = [...event.currentTarget.querySelectorAll('h1, h2, h3, h4, h5, h6')]
  headings
    .find((heading) => link.hash === encodeURI(headingFragment(heading.textContent ?? '')))
    ?.scrollIntoView({ block: 'start' })
}

const headingFragment = (text: string) =>
  `#${text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-')}`
