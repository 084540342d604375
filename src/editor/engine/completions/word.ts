/** What keys and plain values of JSON and YAML are made of. */
export const documentWord = /[\p{L}\p{N}_$./@-]/u
export const scriptWord = /[\p{L}\p{N}_$.]/u

/** Where the word that ends at `end` starts. */
export function wordStart(text: string, end: number, character: RegExp): number {
  let start = end
  while (start > 0 && character.test(text[start - 1]!)) start--
  return start
}
