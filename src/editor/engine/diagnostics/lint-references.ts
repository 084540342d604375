import { YamlLineModel } from '../yaml/line-model'
import type { LintFinding } from './lint-mapping-colons'

const bareReference = /^(\s*(?:-\s+)?\$ref:\s+)#\//

/** Finds references without quotes: behind a space "#" starts a comment, and YAML silently reads nothing. */
export function lintReferences(text: string): LintFinding[] {
  if (!/\$ref:[ \t]+#\//.test(text)) return []
  return YamlLineModel.of(text).lines.flatMap(({ raw, line, blockTextIndent }) => {
    const start = blockTextIndent === undefined && bareReference.exec(raw)?.[1]
    if (!start) return []
    return {
      line,
      column: start.length + 1,
      message: 'This reference is a comment to YAML.',
      fix: 'Put it in quotes.',
    }
  })
}
