const stringOrNumber = /"(?:[^"\\]|\\.)*"|-?\d[\d.eE+-]*/g

const isLargeInteger = (token: string): boolean =>
  /^-?\d{16,}$/.test(token) && !Number.isSafeInteger(Number(token))

/** JSON whose integers that no number can hold are texts: so they keep all their digits. */
export const quoteLargeIntegers = (json: string, mark = ''): string =>
  /\d{16}/.test(json)
    ? json.replace(stringOrNumber, (token) => (isLargeInteger(token) ? `"${mark}${token}"` : token))
    : json

/** Stands for no character, and is nowhere to be found but in programs. */
const mark = '\uFDD0'

/** The same for JSON that is parsed on its way: `releaseLargeIntegers` makes numbers of them again. */
export const holdLargeIntegers = (json: string): string => quoteLargeIntegers(json, mark)

export const releaseLargeIntegers = (json: string): string =>
  json.includes(mark) ? json.replace(new RegExp(`"${mark}(-?\\d+)"`, 'g'), '$1') : json
