/** As people type it who have no time for accents: "Größen" is found by "grossen". */
export const searchable = (text: string): string =>
  text.toLowerCase().normalize('NFD').replace(/\p{M}/gu, '').replaceAll('ß', 'ss')

/** The words of a search, without the quotes, brackets and full stops that stood around them where they were copied. */
export const wordsOf = (query: string): string[] =>
  searchable(query)
    .split(/\s+/)
    .map((word) => word.replace(/^["'`“”„‘’«»()[\]<,;]+|["'`“”„‘’«»()[\]>,;:.!?]+$/gu, ''))
    .filter(Boolean)

/** The same as whoever names things differently would write them: "listOrders" as "list orders", and without "of" and "a". */
export function looseWords(query: string): string[] {
  const apart = searchable(query.replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2'))
  const words = apart.split(/[^\p{L}\p{N}]+/u).filter(Boolean)
  const telling = words.filter((word) => !/^[a-z]{1,2}$/.test(word))
  return telling.length > 0 ? telling : words
}

/** The request that a line of a log, a command or a message tells of, in small letters. */
export function requestIn(text: string): { method?: string; address: string } | undefined {
  const address = /(?:https?:\/\/|(?<![\w/.:-])\/)[^\s"'`“”]+/i.exec(text)?.[0]
  const method = /\b(get|put|post|delete|options|head|patch|trace|query)\b/i.exec(text)?.[0]
  return address === undefined ? undefined : { method: method?.toLowerCase(), address }
}

/**
 * Whether an address as it stands in a log or a browser is one of this path, such as "https://a.test/v1/orders/42/items?x=1"
 * of "/orders/{id}/items".
 */
export function isAddressOf(path: string, address: string): boolean {
  const wanted = segmentsOf(path)
  const given = segmentsOf(address.replace(/^[a-z]+:\/\/[^/]*/i, '').replace(/[?#].*$/s, ''))
  const start = given.length - wanted.length
  return (
    start >= 0 &&
    wanted.some((segment) => !segment.includes('{')) &&
    wanted.every(
      (segment, at) => segment.includes('{') || segment.toLowerCase() === given[start + at]!.toLowerCase(),
    )
  )
}

const segmentsOf = (path: string): string[] => path.split('/').filter(Boolean)

/** Whether a word of the text is the wanted one but for a single slip: a letter more, less, other or exchanged. */
export const hasNearly = (text: string, wanted: string): boolean =>
  wanted.length >= 4 && text.split(/[^\p{L}\p{N}]+/u).some((word) => isOneSlip(word, wanted))

function isOneSlip(word: string, wanted: string): boolean {
  if (Math.abs(word.length - wanted.length) > 1) return false
  let start = 0
  while (start < word.length && word[start] === wanted[start]) start++
  let [end, other] = [word.length, wanted.length]
  while (end > start && other > start && word[end - 1] === wanted[other - 1]) {
    end--
    other--
  }
  const [left, right] = [word.slice(start, end), wanted.slice(start, other)]
  return (
    (left.length <= 1 && right.length <= 1) || (left.length === 2 && left === [...right].reverse().join(''))
  )
}
