/** A text or number stands where it is written. A list alone on its line becomes lines of its own. */
type Insert = string | number | readonly string[] | false | undefined

interface TemplateLine {
  indent: string
  /** What stands between the inserts. */
  texts: string[]
  firstInsert: number
}

const templates = new WeakMap<readonly string[], TemplateLine[]>()

/**
 * The lines of a program, written as they read: backslashes stay, only "`" and "${" need one.
 * The common indentation goes. A list alone on its line takes the line's indentation, and an empty one,
 * `false` or nothing takes the line away. Literals that span lines are never indented.
 */
export function code({ raw }: TemplateStringsArray, ...inserts: Insert[]): string[] {
  let lines = templates.get(raw)
  if (!lines) {
    lines = readTemplate(raw)
    templates.set(raw, lines)
  }
  return lines.flatMap(({ indent, texts, firstInsert }) => {
    const first = inserts[firstInsert]
    if (texts.length === 2 && texts.every((text) => text === '') && typeof first !== 'string') {
      return listed(first).map((line) => line && indent + line)
    }
    return (
      indent +
      texts.map((text, index) => (index === 0 ? text : inserts[firstInsert + index - 1] + text)).join('')
    )
  })
}

const listed = (insert: Insert): readonly string[] =>
  insert === undefined || insert === false ? [] : typeof insert === 'object' ? insert : [String(insert)]

function readTemplate(raw: readonly string[]): TemplateLine[] {
  const lines: { texts: string[]; firstInsert: number }[] = [{ texts: [], firstInsert: 0 }]
  raw.forEach((chunk, index) => {
    const [end, ...starts] = chunk.replace(/\\(?=`|\$\{)/g, '').split('\n')
    lines.at(-1)!.texts.push(end!)
    for (const start of starts) lines.push({ texts: [start], firstInsert: index })
  })
  const program = lines.slice(1, -1)
  const indentOf = ({ texts }: { texts: string[] }) => /^ */.exec(texts[0]!)![0].length
  const isBlank = ({ texts }: { texts: string[] }) => texts.length === 1 && texts[0] === ''
  const margin = Math.min(...program.filter((line) => !isBlank(line)).map(indentOf))
  return program.map((line) => {
    const [start, ...rest] = line.texts
    const indent = start!.slice(margin, indentOf(line))
    return { indent, texts: [start!.slice(indentOf(line)), ...rest], firstInsert: line.firstInsert }
  })
}

/** The lines with a blank one behind them; nothing when there are none. */
export const spaced = (lines: readonly string[]): readonly string[] =>
  lines.length > 0 ? [...lines, ''] : lines
