import { type MouseEvent, use, useMemo, useSyncExternalStore } from 'react'
import { classNames } from '../class-names'
import { loadedGrammars, onGrammarLoaded } from '../highlight/highlighter'
import { FragmentLinks, headingAt, withoutDeadFragments } from './fragment-links'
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

  const find = use(FragmentLinks)
  const shown = useMemo(() => html && withoutDeadFragments(html, find), [html, find])
  /** The page's own address belongs to the application. */
  function followFragment(event: MouseEvent<HTMLElement>) {
    const fragment = (event.target as Element).closest('a')?.getAttribute('href')
    if (!fragment?.startsWith('#')) return
    event.preventDefault()
    const follow = find(fragment)
    if (follow) follow()
    else headingAt(event.currentTarget, fragment)?.scrollIntoView({ block: 'start' })
  }

  const look = { className: classNames('kr-markdown', className), dir: 'auto' }
  if (shown === null) return <div {...look}>{text}</div>
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the clicks of its links
    <div {...look} onClick={followFragment} dangerouslySetInnerHTML={{ __html: shown }} />
  )
}
