/** The pairs of letters of which nine tenths of all words are made, by the first of the two. */
const inWords = new Set(
  (
    'aabcdfgiklmnprstuvy baeiloru caehiklortu dadeiorsuy eabcdefgilmnpqrstvwxy faefioru gaeinrsu haeiot ' +
    'iabcdefglmnoprstvz je kaeis ladeilostuy mabeimopy nacdefgilnostuvy oabcdgiklmnoprstuvw paeiloprstu qlu ' +
    'racdegiklmnorstuvy sacehikopqstuy tacehilorstuy uabeilmnprst vaei waeino xt yaps ze'
  )
    .split(' ')
    .flatMap(([first, ...others]) => others.map((other) => first! + other)),
)

const isLetter = (sign = ''): boolean => /[a-z]/i.test(sign)
const isDigit = (sign = ''): boolean => sign >= '0' && sign <= '9'

/** Whether two signs stand together in words and names: "sha256", "getName", "xxx" and "abc" do. */
function belongTogether(text: string, at: number): boolean {
  const [before, sign] = [text[at - 1]!, text[at]!]
  if (isDigit(before)) return isDigit(sign)
  if (isDigit(sign)) return /^\d+(?![a-z\d])/i.test(text.slice(at, at + 20))
  const next = text.slice(at, at + 2)
  const beginsWord = /[a-z]/.test(before) && /^[A-Z][a-z]/.test(next) && inWords.has(next.toLowerCase())
  const pair = (before + sign).toLowerCase()
  const step = pair.charCodeAt(1) - pair.charCodeAt(0)
  return beginsWord || inWords.has(pair) || step === 0 || step === 1
}

/** A number in base 16 has so many digits that hardly any letters are neighbours. */
function isHexadecimal(text: string): boolean {
  const letters = /^[\da-f]{12,}$/i.test(text) ? text.replace(/\d/g, '').length : 0
  return letters * 6 >= text.length && letters < text.length && new Set(text.toLowerCase()).size > 6
}

/**
 * How many of the neighbours in a text don't belong together: hardly any in words and names, also where numbers stand
 * between them, and three of four in what a machine has rolled.
 */
export function disorder(text: string): number {
  if (isHexadecimal(text)) return 1
  let pairs = 0
  let odd = 0
  for (let at = 1; at < text.length; at++) {
    if (![text[at - 1], text[at]].every((sign) => isLetter(sign) || isDigit(sign))) continue
    pairs++
    if (!belongTogether(text, at)) odd++
  }
  return odd / Math.max(1, pairs)
}
