import type { Position } from '../text-range'
import { YamlLineModel, type YamlLineRecord } from '../yaml/line-model'

export interface LintFinding extends Position {
  message: string
  fix: string
}

const keyWithoutSpace = /^([A-Za-z_$][\w$./{}-]*):(?!\/\/)\S/

/** Most documents hold no such line anywhere, and need no closer look. */
const suspiciousLine = /^[ \t]*(?:-[ \t]+)?[A-Za-z_$][\w$./{}-]*:(?!\/\/)\S/m

/** Finds keys without a space after their colon, which YAML silently reads as plain texts. */
export function lintMappingColons(text: string): LintFinding[] {
  if (!suspiciousLine.test(text)) return []
  const model = YamlLineModel.of(text)
  const { lines } = model
  return lines.flatMap((line, index) => {
    if (line.isBlank || line.hasColon || line.blockTextIndent !== undefined) return []
    // A list may well hold texts such as "read:pets"; only an entry with more lines below is meant as an object.
    if (line.isSequence && !continues(line, lines[index + 1])) return []
    const key = keyWithoutSpace.exec(line.value ?? '')?.[1]
    if (key === undefined || model.continuesValue(line)) return []
    return {
      line: line.line,
      column: line.contentIndent + key.length + 1,
      message: 'Missing space after the mapping colon.',
      fix: 'Insert a space after ":" so that YAML treats this line as a key/value pair.',
    }
  })
}

const continues = (entry: YamlLineRecord, next: YamlLineRecord | undefined): boolean =>
  next !== undefined && !next.isBlank && next.indent > entry.indent
