import { analyzeYamlLine, indentationOf, opensBlock } from './line-rules'

/**
 * Pasted lines as they have to stand when the first of them begins at `column`. What was copied brings the
 * indentation of its old place along, but often not that of its first line.
 */
export function indentPasted(text: string, column: number): string {
  const [first = '', ...rest] = text.split('\n')
  const second = rest.find((line) => line.trim() !== '')
  if (second === undefined) return text
  const content = first.trimStart()
  const shift = column - (content === first ? likelyIndent(first, second) : indentationOf(first))
  return [
    content,
    ...rest.map((line) => {
      const indent = indentationOf(line)
      return indent === line.length
        ? line.slice(indent)
        : ' '.repeat(Math.max(0, indent + shift)) + line.slice(indent)
    }),
  ].join('\n')
}

/** Where the first line stood, told from the one below it. */
function likelyIndent(first: string, second: string): number {
  const { hasColon, value, content, contentIndent } = analyzeYamlLine(first)
  const deeper = contentIndent + (opensBlock(hasColon ? value : content) ? 2 : 0)
  return Math.max(0, indentationOf(second) - deeper)
}

/** Lines pasted into a text: each but the first, which stands already, gets the same in front and is left as it is. */
export const indentText = (text: string, indent: number): string =>
  text.replace(/\n(?=[^\n]*\S)/g, `\n${' '.repeat(indent)}`)

/** Lines as they read without the indentation that they have in a document; it may lack before the first of them. */
export const withoutIndent = (text: string, indent: number): string =>
  text.replace(new RegExp(`^ {1,${Math.max(1, indent)}}`, 'gm'), '')

/** Elsewhere a tab is one level of indentation; YAML knows none. */
export const withoutTabs = (text: string): string =>
  text.replace(/^[ \t]+/gm, (indentation) => indentation.replaceAll('\t', '  '))
