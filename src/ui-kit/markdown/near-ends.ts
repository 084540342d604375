import { Tokenizer, type TokenizerObject } from 'marked'

// From each "*", "_" and "~" the parser looks for its end in all that follows. A text that is made of them would keep it
// busy for minutes, so from some time on their ends have to be near.

/** Usual texts take a hundredth of it. */
const patienceMs = 100
const nearby = 30

const spentMs = new WeakMap<object, number>()

type Find<Found> = (this: Tokenizer, source: string, masked: string, before?: string) => Found | undefined

const lookingNearby = <Found>(marks: string, find: Find<Found>): Find<Found> =>
  function (source, masked, before) {
    if (!marks.includes(source[0]!)) return undefined
    const spent = spentMs.get(this.lexer) ?? 0
    const started = performance.now()
    const found =
      spent < patienceMs
        ? find.call(this, source, masked, before)
        : find.call(this, source.slice(0, nearby), masked.slice(-source.length).slice(0, nearby), before)
    spentMs.set(this.lexer, spent + performance.now() - started)
    return found
  }

export const nearEnds: TokenizerObject = {
  emStrong: lookingNearby('*_', Tokenizer.prototype.emStrong),
  del: lookingNearby('~', Tokenizer.prototype.del),
}
