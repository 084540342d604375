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

/** Elsewhere a tab is one level of indentation; YAML knows none. */
export const withoutTabs = (text: string): string =>
  text.replace(/^[ \t]+/gm, (indentation) => indentation.replaceAll('\t', '  '))
