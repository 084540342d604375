import { type AST, RegExpParser } from '@eslint-community/regexpp'

/** What a document demands of a text by its `pattern`. */
export interface TextPattern {
  /** Undefined where nobody can tell in time: a hostile pattern takes longer than anybody lives. */
  matches(text: string): boolean | undefined
  /** A text of the pattern's making; with more repetitions it grows. Lookarounds are not heeded. */
  textWith(repetitions: number): string
}

/** Steps that a look for a pattern may take, in the worst case. */
const mostSteps = 1e6
const longestText = 10_000

const known = new Map<string, TextPattern | undefined>()
const mostKnown = 1000

/** Undefined where a schema has none, or one that can't be read. */
export function textPattern(source: unknown): TextPattern | undefined {
  if (typeof source !== 'string') return undefined
  if (!known.has(source)) {
    if (known.size >= mostKnown) known.clear()
    // Many a pattern escapes more than the strict reading allows.
    known.set(source, read(source, true) ?? read(source, false))
  }
  return known.get(source)
}

function read(source: string, unicode: boolean): TextPattern | undefined {
  try {
    const { alternatives } = new RegExpParser().parsePattern(source, undefined, undefined, { unicode })
    const expression = new RegExp(source, unicode ? 'u' : '')
    const { loops, nested } = costOf(alternatives)
    return {
      matches(text) {
        const steps = nested > 1 ? nested ** text.length : text.length ** Math.min(loops + 1, 10)
        return steps > mostSteps ? undefined : expression.test(text)
      },
      textWith: (repetitions) => write(alternatives[0]!, repetitions, unicode ? 'u' : ''),
    }
  } catch {
    return undefined
  }
}

/** A repetition tries all lengths; one within another, or over alternatives, all ways to share them out. */
function costOf(alternatives: readonly AST.Alternative[]): { loops: number; nested: number } {
  let loops = 0
  const nestedIn = (node: AST.Element): number => {
    switch (node.type) {
      case 'Quantifier': {
        const inner = nestedIn(node.element)
        if (node.max - node.min < 2) return inner
        loops++
        return inner + 1
      }
      case 'Group':
      case 'CapturingGroup':
        return Math.max(Number(node.alternatives.length > 1), nestedInAll(node.alternatives))
      case 'Assertion':
        return 'alternatives' in node ? nestedInAll(node.alternatives) : 0
      default:
        return 0
    }
  }
  const nestedInAll = (all: readonly AST.Alternative[]): number =>
    Math.max(0, ...all.flatMap(({ elements }) => elements.map(nestedIn)))
  return { nested: nestedInAll(alternatives), loops }
}

const letters = 'abcdefghijklmnopqrstuvwxyz'
const usual = [...letters, ...letters.toUpperCase(), ...'1234567890-_ ./:@,+']

function write(start: AST.Alternative, repetitions: number, flags: string): string {
  const groups = new Map<AST.CapturingGroup, string>()
  const allowed = new Map<string, string[]>()
  let text = ''

  /** Not always the same sign: "ABC" is easier on the eye than "AAA". */
  function signOf({ raw }: AST.Node): string {
    const expression = new RegExp(`^${raw}$`, flags)
    const signs = allowed.get(raw) ?? usual.filter((sign) => expression.test(sign))
    allowed.set(raw, signs)
    return signs[text.length % Math.min(signs.length, 10)] ?? ''
  }
  function add(node: AST.Element): void {
    if (text.length > longestText) return
    switch (node.type) {
      case 'Character':
        text += String.fromCodePoint(node.value)
        return
      case 'CharacterClass': {
        const [first] = node.elements
        const start = first?.type === 'CharacterClassRange' ? first.min : first
        const other = start?.type === 'Character' ? String.fromCodePoint(start.value) : ''
        text += signOf(node) || other
        return
      }
      case 'Quantifier':
        for (let count = Math.min(node.max, Math.max(node.min, repetitions)); count > 0; count--) {
          if (text.length > longestText) return
          add(node.element)
        }
        return
      case 'Group':
      case 'CapturingGroup': {
        const before = text.length
        node.alternatives[0]!.elements.forEach(add)
        if (node.type === 'CapturingGroup') groups.set(node, text.slice(before))
        return
      }
      case 'Backreference':
        text += groups.get([node.resolved].flat()[0]!) ?? ''
        return
      case 'Assertion':
        return
      default:
        text += signOf(node)
    }
  }
  start.elements.forEach(add)
  return text
}
