import { type AssistantTool, parametersOf, toolFailure, toolText, trimmedArgument } from './assistant-tool'

/** Of one answer. Whoever looks up several things at once reads as many of these. */
export const longestResult = 24_000
/** Leaves room for what stands before a part. */
const longestPart = longestResult - 200
/** Results that can still be read on. */
const mostKept = 12

/** What a model reads of a result. */
export function resultText(output: unknown): string {
  try {
    return typeof output === 'string' ? output : (JSON.stringify(output, null, 2) ?? '')
  } catch {
    return '[unserializable tool result]'
  }
}

/** Pieces that end with a line, or with one that stands in a text of JSON. */
function partsOf(text: string): string[] {
  const parts: string[] = []
  for (let start = 0; start < text.length; ) {
    const piece = text.slice(start, start + longestPart)
    const isLast = start + piece.length === text.length
    const end = Math.max(piece.lastIndexOf('\n') + 1, piece.lastIndexOf('\\n') + 2)
    parts.push(isLast || end < longestPart / 2 ? piece : piece.slice(0, end))
    start += parts.at(-1)!.length
  }
  return parts
}

/** The results of one conversation's tools: what is too long for one answer is read in parts. */
export function createLongResults() {
  const kept = new Map<string, string[]>()
  let count = 0

  function read(id: string, part: number): string | undefined {
    const parts = kept.get(id)
    const text = parts?.[part - 1]
    if (text === undefined) return undefined
    const next =
      part < parts!.length ? ` For the next one call result.more with {"id":"${id}","part":${part + 1}}.` : ''
    return `[Part ${part} of ${parts!.length}.${next}]\n${text}`
  }

  return {
    read,
    /** The result itself, or its first part. */
    fit(output: unknown): unknown {
      const text = resultText(output)
      if (text.length <= longestResult) return output
      const id = `r${++count}`
      kept.set(id, partsOf(text))
      if (kept.size > mostKept) kept.delete(kept.keys().next().value!)
      return read(id, 1)
    },
  }
}

export const moreTool: AssistantTool = {
  id: 'result.more',
  risk: 'read',
  argsHint: '{ "id": "r1", "part": 2 }',
  parameters: parametersOf(
    {
      id: { type: 'string', description: 'The id that the first part of the result names.' },
      part: { type: 'integer', minimum: 1, description: 'Which part to read.' },
    },
    'id',
    'part',
  ),
  description:
    'Reads on in a result that was too long for one answer; its first part says how many there are.',
  run({ id: given, part }, { readMore }) {
    const id = trimmedArgument(given) ?? ''
    const text = readMore(id, Number(part))
    return text === undefined
      ? toolFailure(
          toolText('harness.more'),
          `There is no part ${part} of "${id}". Call the tool itself again.`,
        )
      : { ok: true, label: toolText('harness.more'), output: text }
  },
}
