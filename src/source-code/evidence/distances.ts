import { onceIn } from '../../base/once-in'
import type { OpenParts } from '../../codescan/model/scan-result'
import { type Part, quoted } from './excerpts'
import { leftOut } from './shown-lines'

/** How far what a line names is from what the contract leaves open. */
const away = { leading: 1, beside: 3, aside: 8 }

/** What leads to something that leads to the answer is so much farther away. */
const step = 0.4
/** Code so many lines from an answer has less to do with it. */
const longestDetour = 15

/** But not `* @return Vote[]`, which names a type. */
const comment = /^\s*(?:\/\/|#(?!\[)|\*+(?:\/|$|\s(?!@(?:returns?|var)\b))|\/\*)/
/** In PHP, classes are also named in quotes. */
const unlessClass = (text: string) => (text.includes('\\') ? text.slice(1, -1) : "''")
/** These have half of the program at hand: `func (h *Handler) list()`, `List([FromServices] Connection connection)` */
const holders = /^func \([^)\n]*\)|\[FromServices\]\s*[\w.]+|\bState<[\w:<>]+/g
/** `User`, `models.User`, `$this->users->find(` */
const names = /[A-Za-z_][\w$]*(?:(?:\??\.|::|->|\\)[A-Za-z_][\w$]*)*\(?/g

/** `.mapErr((error) => {`, `} catch (e) {`, `if err != nil {`: what stands in there tells how it fails. */
const failing =
  /\b(?:catch|except|rescue|map_?err|or_?else|on_?error)\b|\berr\w{0,9} ?!==? ?(?:nil|null)|\bif ?\(? ?err|\bis_?err(?:or)?\(|\bErr\(\w*\) ?=>/i
/** `const found = find(id).catch(() => null)` does more than that. */
const works = /^\s*(?:const|let|var|return|await|\w+(?:, \w+)* :?=)(?!\w)/
const fails =
  /\b(?:throw|raise|panic|abort\w*|reject|bail!|Err\()|\b(?:log(?:ger|ging)?|console)\b\??\.|^\s*(?:trace|debug|info|warn|error)!\(/i
const answers =
  /\b(?:return|yield)\b|\b(?:res|resp|response|reply|ctx|c|w|writer)\b.{0,80}\(|\.(?:json|send|render|write\w*|body)\(|\b(?:Ok|Some|Json)\(/i
const takes =
  /\b(?:req|request|body|query|params?|inputs?|forms?|payload|dto|command|fields?)\b|valid|schema|bind|decode|parse|extract/i
/** `match found {`, `with find(id) as found:` give what stands in them something to work with. */
const providing = /^\s*(?:match|switch|with|using|for(?:each)?|(?:if|while) let)\b/
/** `@Log("list")`, but not `@ApiResponse({ type: User })` */
const isMark = /^\s*(?:@|#?\[)(?!.*(?:respon|schema|body|type|produces|serial))/i
/** The end of what a function says of itself: `): Promise<User> {`, `) -> User:` */
const begins = /(?:[{:]|=>)\s*$/
/** What stands before one of these gets a value in this line: `const all = …`, `(user) => …`, `for user in …`, `all.push(…)` */
const giving = /(?<![=!<>])=(?![=>])|=>|\bin\b|\bas\b|\.(?:push|append|add|put|set\w*)\(/
const saysNothing =
  /^(?:return|await|async|this|self|res|response|request|req|json|ctx|context|status|const|let|var|null|none|true|false|new|map|then|if|for)$/i

/** A line of code, and what it names. */
interface Line {
  away: number
  names: readonly string[]
  /** Its words, without regard to how they are spelled. */
  words: readonly string[]
  /** A serializer of Python has the fields of its model without naming them: `model = Order`. */
  isOfModel: boolean
}

/** `createdAt`, `created_at` and `CreatedAt` */
const plain = (name: string) => name.replaceAll('_', '').toLowerCase()

function speaksOf({ names }: OpenParts): (line: Line) => boolean {
  const open = new Set([...names].map(plain))
  return (line) => line.isOfModel || (line.away < away.aside && line.words.some((word) => open.has(word)))
}

/** Says of all that a part names how near to the open parts of a contract it stands. */
export class Distances {
  readonly #lines = new Map<string, readonly Line[]>()

  /** How far each name in a part is from the open parts, by its nearest place; the part itself is so far from them. */
  of(part: Part, open: OpenParts, distance: number): ReadonlyMap<string, number> {
    const found = new Map<string, number>()
    const isOpen = speaksOf(open)
    for (const line of this.#linesOf(part, open)) {
      // What stands beside an open field is nearer to it than what led here.
      const far = isOpen(line) ? distance / 2 + 0.3 : distance + line.away
      for (const name of line.names) found.set(name, Math.min(far, found.get(name) ?? far))
    }
    return found
  }

  /** The lines of a part that are nearest to the open ones, in as many characters. */
  nearest(part: Part, open: OpenParts, most: number): string {
    const isOpen = speaksOf(open)
    const texts = part.text.split('\n')
    const all = this.#linesOf(part, open).map((line, at) => ({ at, away: isOpen(line) ? 0 : line.away }))
    const kept = new Set<number>()
    let left = most
    for (const { at } of all.toSorted((one, other) => one.away - other.away || one.at - other.at)) {
      left -= texts[at]!.length + 1
      if (left < 0) break
      kept.add(at)
    }
    const endOfGap = (from: number) => {
      let to = from
      while (to + 1 < texts.length && !kept.has(to + 1)) to++
      return to
    }
    // An outline has marks of its own, and no longer all lines.
    const mark = (at: number) => (part.isOutline ? '…' : leftOut(part.line + at, part.line + endOfGap(at)))
    return texts
      .flatMap((text, at) => (kept.has(at) ? text : at === 0 || kept.has(at - 1) ? mark(at) : []))
      .join('\n')
  }

  #linesOf(part: Part, { isAsked, isAnswered }: OpenParts): readonly Line[] {
    const { module, line, text } = part
    const key = `${module.path} ${line} ${text.length} ${isAsked} ${isAnswered}`
    return onceIn(this.#lines, key, () => linesOf(part, isAsked, isAnswered))
  }
}

function linesOf(part: Part, isAsked: boolean, isAnswered: boolean): Line[] {
  const lines = part.text
    .split('\n')
    .map((line) => (comment.test(line) ? '' : line.replace(holders, '').replace(quoted, unlessClass)))
  const distances = part.is === 'type' ? lines.map(() => away.leading) : leadingIn(lines, isAsked, isAnswered)
  for (const { from, to } of failuresIn(lines)) distances.fill(away.aside, from, to)
  return lines.map((line, at) => ({
    away: distances[at]!,
    names: line.match(names) ?? [],
    words: (line.match(/\w+/g) ?? []).map(plain),
    isOfModel: part.is === 'type' && /^\s+model = /.test(line),
  }))
}

const depthOf = (line: string) => line.search(/\S/)

/** The line after the last one that stands deeper than this one. */
function endOf(lines: readonly string[], from: number): number {
  const depth = depthOf(lines[from]!)
  let to = from + 1
  while (to < lines.length && (depthOf(lines[to]!) < 0 || depthOf(lines[to]!) > depth)) to++
  return to
}

function failuresIn(lines: readonly string[]): { from: number; to: number }[] {
  const found: { from: number; to: number }[] = []
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    if (failing.test(line)) found.push({ from: works.test(line) ? at + 1 : at, to: endOf(lines, at) })
    else if (fails.test(line)) found.push({ from: at, to: at + 1 })
    at = Math.max(at, (found.at(-1)?.to ?? 0) - 1)
  }
  return found
}

/** Follows what is answered back to where it comes from, and what is asked for to where it is read. */
function leadingIn(lines: readonly string[], isAsked: boolean, isAnswered: boolean): number[] {
  const distances = lines.map((line) => (isAsked && takes.test(line) ? away.leading : away.beside))
  if (!isAnswered) return distances
  const failures = new Set(
    failuresIn(lines).flatMap(({ from, to }) => lines.slice(from, to).map((_, at) => from + at)),
  )
  const last = lines.findLastIndex((line) => /\w/.test(line))
  /** What the answer is made of, and how many steps it is away from that. */
  const wanted = new Map<string, number>()
  const note = (at: number, steps: number, distance: number) => {
    distances[at] = Math.min(distances[at]!, distance)
    for (const word of lines[at]!.match(/\w{2,}/g) ?? [])
      if (!saysNothing.test(word)) wanted.set(word, Math.min(steps, wanted.get(word) ?? steps))
  }
  const stepsTo = (line: string): number => {
    const given = line.slice(0, Math.max(0, line.search(giving)))
    return Math.min(
      ...(given.match(/\w+/g) ?? []).map((word) => wanted.get(word) ?? Number.POSITIVE_INFINITY),
    )
  }
  const own = lines.findIndex((line) => begins.test(line)) + 1
  for (let at = 0; at < own; at++)
    if (!isMark.test(lines[at]!)) distances[at] = at === own - 1 ? away.leading : away.leading + step
  let answered = last
  for (let at = last; at >= 0; at--) {
    const line = lines[at]!
    if (failures.has(at)) continue
    const isUsed = () => distances.slice(at + 1, endOf(lines, at)).some((one) => one < away.beside)
    if (providing.test(line) && isUsed()) distances[at] = away.leading
    const isAnswer = at === last || answers.test(line)
    const steps = isAnswer ? 0 : stepsTo(line)
    if (steps === Number.POSITIVE_INFINITY) continue
    // `return (` alone only begins an answer.
    if (isAnswer && !/^\s*return\W*$/.test(line)) answered = at
    note(at, isAnswer ? 0 : steps + 1, away.leading + steps * step)
    const to = endOf(lines, at)
    for (let inner = at + 1; inner < to; inner++) {
      if (failures.has(inner)) continue
      // In a chain of calls, the last ones make what is answered; what a function is given says less than its name.
      if (isAnswer) note(inner, 0, away.leading + Math.min(1, Math.abs(answered - inner) / longestDetour))
      else note(inner, steps + 1, away.leading + (steps + 1) * step)
    }
  }
  return distances
}
