import type { RendererObject } from 'marked'
import { callouts } from './callouts'
import { onlyFormatting } from './safe-html'

const tip = new RegExp(String.raw`^<p>\[!(${callouts.join('|')})\]\s*`, 'i')

/** What our Markdown adds to the usual one: placeholders such as `<petId>` stay visible, and a quote can be a tip. */
export const blockRenderer: RendererObject = {
  html: ({ text }) => onlyFormatting(text),
  blockquote({ tokens }) {
    const body = this.parser.parse(tokens)
    const kind = tip.exec(body)?.[1]
    // Left to the parser, a quote would be rendered a second time, and one within 30 others for minutes.
    return kind
      ? `<blockquote data-tip="${kind.toLowerCase()}">${body.replace(tip, '<p>')}</blockquote>`
      : `<blockquote>\n${body}</blockquote>\n`
  },
}
