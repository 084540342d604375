import katex from 'katex'
import type { TokenizerAndRendererExtension } from 'marked'
import 'katex/dist/katex.min.css'

// An open end is not searched for beyond a few pages.
const rules = {
  /** `$$…$$` and `\[…\]` on lines of their own. */
  displayBlock: /^(?:\$\$([\s\S]{1,9999}?)\$\$|\\\[([\s\S]{1,9999}?)\\\]) *(?:\n|$)/,
  displayMath: /^(?:\$\$([\s\S]{1,9999}?)\$\$|\\\[([\s\S]{1,9999}?)\\\])/,
  /** `$…$` and `\(…\)`; "$5 and $10" is money. */
  inlineMath: /^(?:\$(?!\s)((?:\\.|[^\\$\n])+?)(?<!\s)\$(?!\d)|\\\(([\s\S]{1,9999}?)\\\))/,
}

// Asked at each word and paragraph, so neither may look through all that follows.

const blockStart = (source: string): number =>
  source.slice(0, source.indexOf('\n\n') + 1 || undefined).search(/(?<=\n)(?:\$\$|\\\[)/)

/** Where nothing begins, the text is only read on from there. */
const inlineStart = (source: string): number => {
  const start = source.slice(0, 1000).search(/\$|\\[([]/)
  return start < 0 && source.length > 1000 ? 999 : start
}

/** Math in TeX. `keep` takes the finished HTML and answers what stands for it until the text is cleaned. */
export const texExtensions = (keep: (html: string) => string): TokenizerAndRendererExtension[] =>
  Object.entries(rules).map(([name, rule]) => ({
    name,
    level: name === 'displayBlock' ? 'block' : 'inline',
    start: name === 'displayBlock' ? blockStart : inlineStart,
    tokenizer(source) {
      const match = rule.exec(source)
      return match ? { type: name, raw: match[0], text: match[1] ?? match[2] } : undefined
    },
    renderer: ({ text }) =>
      keep(
        katex.renderToString(text, {
          displayMode: name !== 'inlineMath',
          throwOnError: false,
          errorColor: 'var(--color-danger)',
          maxSize: 50,
        }),
      ),
  }))
