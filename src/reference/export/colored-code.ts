import { escapeHtml } from '../../base/escape-html'

interface Colouring {
  tokens: RegExp
  /** The class of what was found. */
  kindOf(token: string, isName: boolean): string
}

/** Enough for what documentation shows: bodies, and commands that send them. */
const languages: Record<string, Colouring> = {
  json: {
    tokens: /"(?:\\.|[^"\\])*"(\s*:)?|-?\b\d[\d.eE+-]*|\b(?:true|false|null)\b/g,
    kindOf: (token, isName) => (isName ? 'name' : token.startsWith('"') ? 'text' : 'value'),
  },
  bash: {
    tokens: /'[^']*'|(?<=\s)--?[a-z][\w-]*|^#.*$/gm,
    kindOf: (token) => (token.startsWith("'") ? 'text' : token.startsWith('#') ? 'note' : 'name'),
  },
}

/** Code as HTML, with colours where its language is known. */
export function coloredCode(code: string, language = ''): string {
  const known = Object.hasOwn(languages, language) && languages[language]
  if (!known) return escapeHtml(code)
  let html = ''
  let end = 0
  for (const found of code.matchAll(known.tokens)) {
    const [token, colon = ''] = found
    const text = token.slice(0, token.length - colon.length)
    html += escapeHtml(code.slice(end, found.index))
    html += `<span class="${known.kindOf(text, colon !== '')}">${escapeHtml(text)}</span>${colon}`
    end = found.index + token.length
  }
  return html + escapeHtml(code.slice(end))
}
