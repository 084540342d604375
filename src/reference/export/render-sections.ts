import { Lexer, Marked, type Token } from 'marked'
import { blockRenderer } from '../../ui-kit/markdown/block-renderer'
import { nearEnds } from '../../ui-kit/markdown/near-ends'
import { onlyFormatting } from '../../ui-kit/markdown/safe-html'
import type { DocsSection } from '../model/markdown/document-markdown'
import { coloredCode } from './colored-code'

export interface DocsFragment {
  html: string
  /** Of the section that begins here. */
  id?: string
  /** It has tags that the document's author wrote, or pictures: a browser might act on them. */
  isForeign: boolean
}

const longestSource = 262_144
const longestHtml = 524_288

/** Wider than a narrow window, or too high for its frame: whoever has no mouse scrolls it once it has the focus. */
const overflows = /.{40}|(?:\n.*){20}/

/** The renderer has met a tag that the document's author wrote. */
let hasOwnTags = false

const marked = new Marked({
  gfm: true,
  tokenizer: nearEnds,
  renderer: {
    ...blockRenderer,
    html({ text }) {
      hasOwnTags = true
      return onlyFormatting(text)
    },
    link({ href, tokens }) {
      return /^(?:#|https?:\/\/|mailto:)/i.test(href) ? false : this.parser.parseInline(tokens)
    },
    code: ({ text, lang }) =>
      `<pre${overflows.test(text) ? ' tabindex="0"' : ''}><code>${coloredCode(text, lang)}\n</code></pre>\n`,
  },
})

/** Of the tags that the renderer writes itself, those that are not finished. Most blocks need no cleaning. */
const unfinishedTag = /<(?:img|input) /

const fromRightToLeft = /[\u0590-\u08ff]/

/** The marks of a list and the columns of a table follow its text, those of a list of names the page. */
const withDirection = (html: string): string =>
  fromRightToLeft.test(html)
    ? html
        .replace(/<(?:ul|ol|table)\b(?!>\s*<li><code>)/g, '$& dir="auto"')
        .replace(/(<(?:p|li|t[dh]|h\d)\b[^>]*>)(?!<p>|<code>)([^\n]+)/g, (all, tag: string, text: string) =>
          beginsForeign(text) ? `${tag}&rlm;${text}` : all,
        )
    : html

/** "GET يقرأ": a browser would take the direction of the first word for that of the sentence. */
function beginsForeign(html: string): boolean {
  const words = html.replace(/<code>.*?<\/code>|<[^>]*>/g, ' ').match(/\S*\p{L}\S*/gu) ?? []
  const turned = words.filter((word) => fromRightToLeft.test(word)).length
  return turned * 2 >= words.length && turned > 0 && !fromRightToLeft.test(words[0]!)
}

function renderBlock(block: Token, mayBeLong: boolean): Pick<DocsFragment, 'html' | 'isForeign'> {
  const check = (text: string, longest: number) => {
    if (text.length > longest && !mayBeLong) throw new Error('docs.export.blockTooLarge')
  }
  check(block.raw, longestSource)
  hasOwnTags = false
  // The table of contents begins with paths and methods, whatever its first group is called.
  const html = mayBeLong ? marked.parser([block]) : withDirection(marked.parser([block]))
  check(html, longestHtml)
  return {
    html: html.replace(/<a href="(?!#)/g, '<a target="_blank" rel="noopener noreferrer" href="'),
    isForeign: hasOwnTags || unfinishedTag.test(html),
  }
}

const methods = 'GET|HEAD|OPTIONS|POST|PUT|PATCH|DELETE|TRACE|QUERY'
const methodInContents = new RegExp(`<code>(${methods})</code>`, 'g')
const methodOfCall = new RegExp(`^<p>(${methods}) `)

/** Methods have their colours, in the contents and above each operation. */
const withMethods = (html: string, id: string | undefined, at: number): string =>
  id === 'contents'
    ? html.replace(methodInContents, '<code data-method="$1">$1</code>')
    : id?.startsWith('operation-') && at === 1
      ? html.replace(methodOfCall, '<p class="call"><b data-method="$1">$1</b> ')
      : html

/** Each section by itself: what one of them leaves open ends with it. Links may be defined in an earlier one. */
export function renderSections(sections: DocsSection[]): DocsFragment[] {
  const links = {}
  return sections.flatMap(({ id, markdown }) =>
    blocksOf(markdown, links).map((block, at) => {
      // The table of contents grows with the document, a schema with its fields.
      const { html, isForeign } = renderBlock(block, id === 'contents' || id?.startsWith('schema-') === true)
      return { html: withMethods(html, id, at), isForeign, ...(at === 0 && id && { id }) }
    }),
  )
}

/**
 * The sections one after the other. A browser lays out what stands below a heading only when it is seen, as there may be
 * thousands; the headings themselves are there for whoever goes through a page by them.
 */
export function joinSections(fragments: DocsFragment[]): string {
  const parts: string[] = []
  let open = ''
  let isPart = false
  const change = (element: string) => {
    if (element === open) return
    parts.push(open && `</${open}>`, element && `<${element}>`)
    open = element
  }
  for (const { html, id } of fragments) {
    const isHeading = /^<h\d/.test(html)
    if (id) isPart = /^(?:operation|schema)-/.test(id)
    if (id === 'contents') change('nav')
    else if (id || open !== 'nav') change(isPart && !isHeading ? 'div' : '')
    parts.push(id ? html.replace(/^<h\d/, `$& id="${id}"`) : html)
  }
  change('')
  return parts.join('')
}

function blocksOf(markdown: string, links: Lexer['tokens']['links']): Token[] {
  const lexer = new Lexer(marked.defaults)
  lexer.tokens.links = links
  try {
    return lexer.lex(markdown).filter(({ type }) => type !== 'space')
  } catch {
    // Thousands of quotes within each other.
    throw new Error('docs.export.blockTooLarge')
  }
}
