/*
 * Finds annotations in a PHP comment and turns them into the marks that attributes would give. A
 * pattern finds where each one starts, and a small reader takes its arguments from there, calling
 * itself for lists and nested annotations. Both walk the same text, and the search goes on where
 * the reader stopped.
 */
import type { Argument, Entry, Expression, Mark } from '../code'

// Before PHP had attributes, comments said the same: `@Route("/users/{id}", methods={"GET"})`.

/** @param line the one that the comment stands above */
export function annotationsIn(comment: string | undefined, line: number): Mark[] {
  if (!comment?.includes('@')) return []
  // Only the star goes; line breaks stay, as the line of each mark is counted from them.
  const text = comment.replace(/^[ \t]*\*(?!\/)/gm, ' ')
  const marks: Mark[] = []
  const start = /^[ \t/*]*@((?:\w+\\)*[A-Z]\w*)[ \t]*(\()?/gm
  for (let found = start.exec(text); found; found = start.exec(text)) {
    const reader = new Reader(text, start.lastIndex)
    const args = found[2] ? reader.list(')') : []
    // Without this, an annotation nested in the arguments and on its own line would be found again
    // as a mark of its own.
    start.lastIndex = Math.max(reader.at, start.lastIndex)
    const below = text.slice(found.index + found[0].length).split('\n').length
    // `@OA\Get` only describes an operation, and `@Get` makes one.
    const name = found[1]!.startsWith('OA\\') ? found[1]! : found[1]!.split('\\').at(-1)!
    marks.push({ name, args, line: line - below })
  }
  return marks
}

const word = /[\w\\:$.-]+/y
const spaces = /[\s,]*/y

class Reader {
  constructor(
    private readonly text: string,
    public at: number,
  ) {}

  /**
   * Sticky patterns match only at `lastIndex`, which is set each time because they are shared.
   * Without a match the position stays and the text is empty.
   */
  #take(pattern: RegExp): string {
    pattern.lastIndex = this.at
    const found = pattern.exec(this.text)?.[0] ?? ''
    this.at += found.length
    return found
  }

  /** What stands up to a closing sign, with the names that some of it has. */
  list(end: string): Argument[] {
    const all: Argument[] = []
    for (this.#take(spaces); this.at < this.text.length && this.text[this.at] !== end; this.#take(spaces)) {
      const before = this.at
      const first = this.#value()
      // In `methods={"GET"}` the first value is the name and the one behind the sign is the value.
      const isNamed = this.#take(/\s*[=:]\s*/y) !== ''
      const name = first.is === 'text' ? first.value : first.is === 'name' ? first.name : ''
      all.push(isNamed ? { name, value: this.#value() } : { value: first })
      // A sign that nothing can read is skipped, or the loop would never end.
      if (this.at === before) this.at++
    }
    this.at++
    return all
  }

  #value(): Expression {
    const sign = this.text[this.at]
    if (sign === '"') {
      const said = this.#take(/"(?:[^"]|"")*"/y)
      // A quote that is never closed ends the reading.
      if (!said) this.at = this.text.length
      return { is: 'text', value: said.slice(1, -1).replaceAll('""', '"') }
    }
    if (sign === '{') {
      this.at++
      const parts = this.list('}')
      // `{"GET", "POST"}` is a list; one named part is enough to make an object, where parts
      // without a name get an empty key.
      if (!parts.some(({ name }) => name !== undefined))
        return { is: 'list', items: parts.map(({ value }) => value) }
      return {
        is: 'object',
        entries: parts.map(({ name, value }): Entry => ({ key: { is: 'text', value: name ?? '' }, value })),
      }
    }
    if (sign === '@') {
      this.at++
      const name = this.#take(word)
      const args = this.#take(/\s*\(/y) ? this.list(')') : []
      return { is: 'call', to: { is: 'name', name }, args, makes: true, line: 0 }
    }
    const said = this.#take(word)
    if (/^(?:true|false|null)$/i.test(said))
      return { is: 'constant', value: said.toLowerCase() === 'null' ? null : /true/i.test(said) }
    if (/^-?\d+(?:\.\d+)?$/.test(said)) return { is: 'constant', value: Number(said) }
    // `App\User::class` becomes the name `User`, and `Status::ACTIVE` the member `ACTIVE` of
    // `Status`.
    const [owner = '', constant] = said.split('::')
    const name: Expression = { is: 'name', name: owner.split('\\').at(-1)! }
    return constant && constant !== 'class' ? { is: 'member', of: name, name: constant } : name
  }
}
