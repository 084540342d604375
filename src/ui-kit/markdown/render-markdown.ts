import { Marked } from 'marked'
import { highlightHtmlNow } from '../highlight/highlighter'
import { blockRenderer } from './block-renderer'
import { nearEnds } from './near-ends'
import { safeHtml, slot } from './safe-html'
import { texExtensions } from './tex'

export interface MarkdownOptions {
  /** TeX between dollar signs, `\(…\)` or `\[…\]`. */
  math?: boolean
  /** Colours code in the grammars that are loaded; asks for a missing one, for the next time. */
  codeHighlight?: boolean
}

/**
 * What a text needs to bring in HTML, an address or an attribute of its own. Most descriptions have nothing of it, and
 * cleaning them would take longer than all the rest.
 */
const needsCleaning = /[<&[@]|```|~~~|:\/\/|www\./i

/**
 * GitHub-flavoured Markdown as HTML that is safe to insert, whoever wrote the text. It suits both themes.
 * `Markdown` shows it; whoever inserts it alone gives the element the class "kr-markdown".
 */
export function renderMarkdown(
  text: string,
  { math = false, codeHighlight = false }: MarkdownOptions = {},
): string {
  const ownHtml: string[] = []
  const keep = (html: string) => slot(ownHtml.push(html) - 1)

  const marked = new Marked({
    gfm: true,
    extensions: math ? texExtensions(keep) : [],
    tokenizer: nearEnds,
    renderer: {
      ...blockRenderer,
      code({ text, lang = '' }) {
        const html = codeHighlight && highlightHtmlNow(text, lang.split(/[\s{]/, 1)[0]!)
        return html ? keep(html) : false
      },
    },
  })
  const html = marked.parse(text, { async: false })
  return needsCleaning.test(text) || ownHtml.length > 0 ? safeHtml(html, ownHtml) : html
}
