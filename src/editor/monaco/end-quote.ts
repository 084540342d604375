import type { editor } from './monaco'

/** Looking at a longer line would hold up the typing. */
const longestLine = 20_000

/**
 * A quote before a text's closing quote steps over it. The component does so for as long as it remembers having written
 * that one; in JSON a second quote is always wrong.
 */
export function stepOverEndQuote(instance: editor.ICodeEditor): void {
  instance.onKeyDown(({ browserEvent }) => {
    const model = instance.getModel()
    const place = instance.getPosition()
    if (browserEvent.key !== '"' || !place || model?.getLanguageId() !== 'json') return
    const isShort = model.getLineLength(place.lineNumber) < longestLine
    const line = isShort ? model.getLineContent(place.lineNumber) : ''
    // Else the next quote begins another text.
    const isWhole = quotesIn(line) % 2 === 0
    const isInText = quotesIn(line.slice(0, place.column - 1)) % 2 === 1
    instance.updateOptions({ autoClosingOvertype: isWhole && isInText ? 'always' : 'auto' })
  })
}

const quotesIn = (line: string) => line.replace(/\\./g, '').split('"').length - 1
