// Whether a text fits a regular expression that stands in a project's files. Such an expression may take forever where
// it is tried way by way, so all ways are gone at once: each part says how far one gets from all places reached so far.

type Places = ReadonlySet<number>
type Part = (text: string, from: Places) => Places

const nowhere: Places = new Set()
const longest = 1000

/** A quantifier; whether it takes much or little makes no difference here. */
const times = /(?:([*+?])|\{(\d*)(,?)(\d*)\})[?+]?/y
/** An escaped character, a class, or a plain character. */
const thing = /\\[\s\S]|\[\^?\]?(?:\\[\s\S]|[^\]\\])*\]|[\s\S]/y

/** A function that looks for the expression in a text. Undefined where it has something that is not known here. */
export function fitting(pattern: string): ((text: string) => boolean) | undefined {
  if (pattern.length > longest) return undefined
  try {
    const part = new Reader(pattern).whole()
    return (text) => part(text, new Set(Array.from({ length: text.length + 1 }, (_, at) => at))).size > 0
  } catch {
    return undefined
  }
}

class Reader {
  #at = 0
  #isAhead = false

  constructor(private readonly pattern: string) {}

  whole(): Part {
    const part = this.#ways()
    if (this.#at < this.pattern.length) throw new Error('One bracket too many')
    return part
  }

  #takes(word: string): boolean {
    const isNext = this.pattern.startsWith(word, this.#at)
    if (isNext) this.#at += word.length
    return isNext
  }

  #ways(): Part {
    const ways = [this.#row()]
    while (this.#takes('|')) ways.push(this.#row())
    return (text, from) => new Set(ways.flatMap((one) => [...one(text, from)]))
  }

  #row(): Part {
    const parts: Part[] = []
    while (this.#at < this.pattern.length && !/[|)]/.test(this.pattern[this.#at]!))
      parts.push(this.#often(this.#takes('(') ? this.#group() : this.#single()))
    return (text, from) => parts.reduce((places, one) => one(text, places), from)
  }

  #group(): Part {
    const isAhead = this.#takes('?=')
    const isBarred = !isAhead && this.#takes('?!')
    const looks = isAhead || isBarred
    // Each look ahead begins anew from every place: one in another may take long.
    if (looks && this.#isAhead) throw new Error('Too deep')
    if (!looks && !this.#takes('?:') && this.#takes('?') && !/^P?<\w+>/.test(this.pattern.slice(this.#at)))
      throw new Error('Another kind of group')
    this.#at += /^P?<\w+>/.exec(this.pattern.slice(this.#at))?.[0].length ?? 0
    this.#isAhead ||= looks
    const inner = this.#ways()
    if (looks) this.#isAhead = false
    if (!this.#takes(')')) throw new Error('One bracket too few')
    if (!looks) return inner
    return (text, from) => new Set([...from].filter((at) => inner(text, new Set([at])).size > 0 === isAhead))
  }

  #single(): Part {
    thing.lastIndex = this.#at
    const [one] = thing.exec(this.pattern)!
    this.#at += one.length
    if (one === '^' || one === '\\A') return (_, from) => (from.has(0) ? new Set([0]) : nowhere)
    if (/^(?:\$|\\z)$/i.test(one))
      return (text, from) => (from.has(text.length) ? new Set([text.length]) : nowhere)
    if (/^\\[^dws\W_]$/i.test(one) || one.includes('[:')) throw new Error('Another kind of character')
    // Of one character at a time, any expression is soon tried.
    const isMeant = new RegExp(`^${one}$`, 's')
    return (text, from) =>
      new Set([...from].flatMap((at) => (at < text.length && isMeant.test(text[at]!) ? [at + 1] : [])))
  }

  #often(part: Part): Part {
    times.lastIndex = this.#at
    const found = times.exec(this.pattern)
    if (!found) return part
    this.#at += found[0].length
    const [, sign, low, comma, high] = found
    const least = sign ? (sign === '+' ? 1 : 0) : Number(low)
    const most = sign ? (sign === '?' ? 1 : Infinity) : comma ? Number(high || Infinity) : least
    return (text, from) => {
      const reached = new Set(least === 0 ? from : [])
      let now = from
      for (let count = 1; count <= most && now.size > 0; count++) {
        const next = part(text, now)
        const isSame = next.size === now.size && [...next].every((at) => now.has(at))
        if (count >= least || isSame) for (const at of next) reached.add(at)
        if (isSame) break
        now = next
      }
      return reached
    }
  }
}
