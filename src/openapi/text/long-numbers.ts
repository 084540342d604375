/** 9223372036854775807 turns into ...808 on the way through the parser, and into ...6000 on the way back. */

const spellingsIn = (text: string) =>
  new Map(text.match(/-?\b\d{16,}\b/g)?.map((digits) => [Number(digits), digits]))

const typed = new Map<number, string>()

/** For a text that somebody types: the numbers in it will be written with these digits. */
export function noteDigits(text: string): void {
  for (const [number, digits] of spellingsIn(text)) typed.set(number, digits)
}

/** The digits of a number in a text that has it, or that is about to get it. */
export function digitsIn(text: string): (number: number) => string {
  let spellings: Map<number, string> | undefined
  return (number) => {
    if (Number.isSafeInteger(number) || !Number.isInteger(number)) return String(number)
    spellings ??= spellingsIn(text)
    return spellings.get(number) ?? typed.get(number) ?? String(number)
  }
}
