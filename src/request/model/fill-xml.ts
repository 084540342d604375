import { escapeHtml } from '../../base/escape-html'
import { fillBraces, type ValueFor } from '../../base/names-in-braces'

/** The text with values that arrive as they are: in XML their marks are written in another way, but for CDATA. */
export const fillXml = (xml: string, valueFor: ValueFor): string =>
  xml
    .split(/(<!\[CDATA\[[\s\S]*?\]\]>)/)
    .map((part, place) =>
      fillBraces(part, (name) => {
        const value = valueFor(name)
        return value === undefined || place % 2 === 1 ? value : escapeHtml(value)
      }),
    )
    .join('')
