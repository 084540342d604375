import { YamlLineModel, type YamlLineRecord } from './line-model'
import { mappingColon } from './line-rules'

/** What can be put right in a text that does not parse: blanks only, so that nothing it means can change. */
export function tidyLines(text: string): string {
  /** Indentations of the lines that hold the present one. */
  const levels = [0]
  /** Lists that stood at the column of their key and now stand two columns deeper, with all that they hold. */
  const moved: number[] = []
  let above: YamlLineRecord | undefined
  const model = YamlLineModel.of(text)
  return model.lines
    .map((line) => {
      const { raw, indent, isSequence, blockTextIndent } = line
      const content = raw.trim()
      if (content === '' && blockTextIndent === undefined) return ''
      if (blockTextIndent !== undefined) return shifted(raw, moved.length)
      if (content.startsWith('#')) return `${' '.repeat(levels.at(-1)! + 2 * moved.length)}${content}`

      while (moved.length > 0 && (indent < moved.at(-1)! || (indent === moved.at(-1) && !isSequence)))
        moved.pop()
      if (isSequence && above && opensListAt(above, indent) && moved.at(-1) !== indent) moved.push(indent)
      while (levels.length > 1 && levels.at(-1)! > indent) levels.pop()
      if (indent > levels.at(-1)!) levels.push(indent)
      above = line
      const spaced = spaceAfterMappingColon(content)
      const isText = spaced !== content && model.continuesValue(line)
      return shifted(raw.slice(0, indent) + (isText ? content : spaced), moved.length)
    })
    .join('\n')
}

const shifted = (line: string, steps: number): string =>
  line.trim() === '' ? line : '  '.repeat(steps) + line

const opensListAt = ({ key, value, contentIndent }: YamlLineRecord, column: number): boolean =>
  key !== undefined && value === undefined && contentIndent === column

const keyWithoutSpace = /^[A-Za-z_$][\w$./{}-]*:(?!\/\/)(?=\S)/

/** Exactly one space between a key's colon and its value. */
function spaceAfterMappingColon(line: string): string {
  if (/^[-?]/.test(line)) return line
  const colon = mappingColon(line)
  const end = colon === -1 ? (keyWithoutSpace.exec(line)?.[0].length ?? 0) : colon + 1
  return end === 0 ? line : `${line.slice(0, end)} ${line.slice(end).trimStart()}`.trimEnd()
}
