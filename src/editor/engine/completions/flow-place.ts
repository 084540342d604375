import type { DocumentPath } from '../document-path'
import { TextLines } from '../text-lines'
import type { Position } from '../text-range'
import { flowSigns, opensFlow } from '../yaml/flow-signs'
import type { YamlLineModel } from '../yaml/line-model'
import { mappingColon, unquotedKey } from '../yaml/line-rules'

export interface FlowPlace {
  parentPath: DocumentPath
  /** The key or position whose value the cursor is on; undefined where a key stands. */
  key?: string | number
  /** What is typed of it before the cursor. */
  prefix: string
  existingKeys: Set<string>
  hasColonAfter: boolean
}

interface Level {
  path: DocumentPath
  key?: string | number
  keys: Set<string>
}

/** Where the cursor is between YAML's brackets; undefined outside of them. */
export function flowPlace(model: YamlLineModel, cursor: Position): FlowPlace | undefined {
  const first = model.lineAt(model.lineAt(cursor.line).flowStart ?? cursor.line)
  const content = first.raw.slice(first.contentIndent)
  const valueStart = first.hasColon ? mappingColon(content) + 1 : 0
  if (first.isBlank || !opensFlow(content.slice(valueStart).trimStart())) return undefined

  const { text } = model
  const lines = new TextLines(text)
  const at = lines.offsetAt(cursor)
  const from = lines.offsetAt({ line: first.line, column: first.contentIndent + valueStart + 1 })
  const levels: Level[] = []
  let place: FlowPlace | undefined
  let depth = 0
  for (const { sign, offset, start } of flowSigns(text, from)) {
    const level = levels.at(-1)
    if (!place && offset >= at) {
      // Nothing can be said of an entry that lacks the comma before it.
      const typed = text.slice(start, at).trimStart()
      if (!level || typed.includes('\n')) return undefined
      const hasColonAfter = sign === ':' && level.key === undefined
      place = {
        parentPath: level.path,
        key: level.key,
        prefix: typed,
        existingKeys: level.keys,
        hasColonAfter,
      }
      depth = levels.length
    }
    switch (sign) {
      case '{':
      case '[': {
        const path = level ? [...level.path, level.key ?? ''] : first.path
        levels.push({ path, key: sign === '[' ? 0 : undefined, keys: new Set() })
        break
      }
      case '}':
      case ']':
        levels.pop()
        // The keys behind the cursor are known as well now.
        if (levels.length < depth || levels.length === 0) return place
        break
      case ',':
        if (level) level.key = typeof level.key === 'number' ? level.key + 1 : undefined
        break
      case ':':
        if (!level || typeof level.key === 'number') break
        level.key = unquotedKey(text.slice(start, offset))
        if (at < start || at > offset) level.keys.add(level.key)
    }
  }
  return place
}
