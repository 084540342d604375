/*
 * Turns Markdown into HTML and inserts it into a div that handles the clicks on its links and
 * picture buttons. A text of more than 100,000 characters is cut into pieces, each parsed by
 * itself and drawn on request. Parsing is memoized apart from the second step, which takes away
 * dead links and puts buttons in place of pictures, so asking for a picture parses nothing anew.
 * Loaded grammars and asked pictures arrive through two outside stores, whose changes redraw a
 * piece.
 */
import { type MouseEvent, use, useMemo, useState, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../button'
import { classNames } from '../class-names'
import { loadedGrammars, onGrammarLoaded } from '../highlight/highlighter'
import { askedPictures, askForPicture, onlyAskedPictures, onPictureAsked } from './asked-pictures'
import { FragmentLinks, headingAt, withoutDeadFragments } from './fragment-links'
import { type MarkdownOptions, renderMarkdown } from './render-markdown'
import './markdown.css'

interface MarkdownProps extends MarkdownOptions {
  text: string
  className?: string
}

/** What a page draws without standing still. */
const pieceLength = 100_000

export const Markdown = (props: MarkdownProps) =>
  props.text.length > pieceLength ? <LongMarkdown {...props} /> : <Piece {...props} />

/** Of megabytes, only as much as somebody reads. */
function LongMarkdown({ text, ...props }: MarkdownProps) {
  const { t } = useTranslation()
  const [count, setCount] = useState(1)
  // The cuts are found anew at each render but fall in the same places, so earlier pieces keep
  // their text and their memoized HTML. A piece ends at the last blank line within 100,000
  // characters, and the next one begins with that blank line. Hence the end must lie beyond
  // `start`: a blank line found at `start` itself would give an empty piece and no progress.
  // Without a later one, the cut falls at exactly 100,000.
  const pieces: string[] = []
  let start = 0
  while (pieces.length < count && start < text.length) {
    const most = start + pieceLength
    const paragraph = most < text.length ? text.lastIndexOf('\n\n', most) : -1
    const end = paragraph > start ? paragraph : most
    pieces.push(text.slice(start, end))
    start = end
  }
  return (
    <>
      {pieces.map((piece, at) => (
        <Piece key={at} text={piece} {...props} />
      ))}
      {start < text.length && <Button onClick={() => setCount(count + 1)}>{t('baseUi.showMore')}</Button>}
    </>
  )
}

function Piece({ text, className, math, codeHighlight = true }: MarkdownProps) {
  const { t } = useTranslation()
  // Only a text with code has a reason to be drawn again.
  const hasCode = codeHighlight && /```|~~~/.test(text)
  // For a text without code the snapshot stays 0, so a new grammar doesn't redraw it.
  const grammars = useSyncExternalStore(onGrammarLoaded, () => (hasCode ? loadedGrammars() : 0))
  // Anew for each grammar: it may colour more.
  const html = useMemo(() => {
    try {
      return renderMarkdown(text, { math, codeHighlight })
    } catch {
      // Null, unlike an empty string, makes the text appear as it was written.
      return null
    }
  }, [text, math, codeHighlight, grammars])

  const find = use(FragmentLinks)
  // The count grows with each new address, which is what makes `shown` be computed again.
  const pictures = useSyncExternalStore(onPictureAsked, () => (html?.includes('<img') ? askedPictures() : 0))
  const shown = useMemo(
    () =>
      html &&
      onlyAskedPictures(withoutDeadFragments(html, find), (host) => t('baseUi.showPicture', { host })),
    [html, find, pictures, t],
  )
  /** The page's own address belongs to the application. */
  function follow(event: MouseEvent<HTMLElement>) {
    // The picture comes first because its button can stand within a link, which the same click
    // would otherwise follow.
    const clicked = event.target as Element
    const picture = clicked.closest('[data-picture]')?.getAttribute('data-picture')
    if (picture) {
      event.preventDefault()
      return void askForPicture(picture)
    }
    const fragment = clicked.closest('a')?.getAttribute('href')
    if (!fragment?.startsWith('#')) return
    event.preventDefault()
    // A place known to the surrounding page wins over a heading of the same name in this piece.
    const goThere = find(fragment)
    if (goThere) goThere()
    else headingAt(event.currentTarget, fragment)?.scrollIntoView({ block: 'start' })
  }

  const look = { className: classNames('kr-markdown', className), dir: 'auto' }
  if (shown === null) return <div {...look}>{text}</div>
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the clicks of its links and buttons
    <div {...look} onClick={follow} dangerouslySetInnerHTML={{ __html: shown }} />
  )
}
