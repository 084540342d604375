const stringOrNumber = /"(?:[^"\\]|\\.)*"|-?\d[\d.eE+-]*/g

const isLargeInteger = (token: string): boolean =>
  /^-?\d{16,}$/.test(token) && !Number.isSafeInteger(Number(token))

/** JSON whose integers that no number can hold are texts: so they keep all their digits. */
export const quoteLargeIntegers = (json: string): string =>
  /\d{16}/.test(json)
    ? json.replace(stringOrNumber, (token) => (isLargeInteger(token) ? `"${token}"` : token))
    : json
