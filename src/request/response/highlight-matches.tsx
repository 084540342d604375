import type { ReactNode } from 'react'

/** The text with every occurrence of the query marked, in whatever letter case it stands there. */
export function HighlightMatches({ text, query }: { text: string; query: string }): ReactNode {
  const wanted = query.toLowerCase()
  const searched = text.toLowerCase()
  // A letter may become two in lower case ("İ"): then the places would not fit.
  if (!wanted || searched.length !== text.length) return text
  const pieces: ReactNode[] = []
  let end = 0
  for (let at = searched.indexOf(wanted); at >= 0; at = searched.indexOf(wanted, end)) {
    pieces.push(text.slice(end, at))
    end = at + wanted.length
    pieces.push(<mark key={`m-${(pieces.length - 1) / 2}`}>{text.slice(at, end)}</mark>)
  }
  return [...pieces, text.slice(end)]
}
