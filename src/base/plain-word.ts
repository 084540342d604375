/** Among them the address of a token that is money, and "v2beta1". */
const knownForm =
  /^(?:0x[\da-f]{40}|v\d+(?:alpha|beta|rc)\d*|https?:\/\/[^\s@]+|[\w.+-]{1,60}@[a-z\d.-]+|\d{4}-\d\d-\d\d[T ][\d:.+Z-]*|v?\d+(?:\.\d+)+|[\d.,:/+-]{1,16})$/i

/** "thisTransaction" is made of words, "XkQzTvBr" isn't. */
function isMadeOfWords(letters: string): boolean {
  if (letters.length <= 3) return true
  const words = letters.match(/[A-Z]?[a-z]+|[A-Z]+(?![a-z])/g) ?? []
  return (
    letters.length >= words.length * 3 &&
    (letters.length < 6 || /[aeiouy]/i.test(letters)) &&
    (words.length === 1 || !words.some((word) => /^[A-Z]{7}/.test(word)))
  )
}

/** One number may stand in it: "abc123", "oauth2_authorizationCode", "eu-west-1a" and "spring-2024", but not "hunter22x". */
const number =
  /(?<![A-Za-z\d])\d{1,8}(?![A-Za-z\d])|(?<![A-Za-z\d])\d{1,3}[a-z]{0,2}(?![A-Za-z\d])|\d{1,3}(?![A-Za-z\d])|\d(?=[A-Z][a-z])/

/** "base64url-encoded", "ISO-8601" and "rfc7519" say how something is written. */
const standard =
  /(?<![a-z\d])(?:aes|argon|base|ed|es|hs|iso|pbkdf|ps|rfc|rs|sha|utf|x)-?\d{1,5}[a-z]{0,4}(?![a-z\d])/gi

function isPlain(word: string): boolean {
  if (knownForm.test(word)) return true
  const letters = word.replace(standard, ' ').replace(number, ' ')
  return !/\d|:\/\//.test(letters) && (letters.match(/[a-z]+/gi) ?? []).every(isMadeOfWords)
}

/**
 * What a document says of itself: words, names, numbers, dates and addresses. Only its place can make a secret of such a
 * value; what is left could be one wherever it stands.
 */
export function isPlainWord(value: string): boolean {
  // In an address or a cookie, signs are written so.
  const written = value.replace(/%[\da-f]{2}/gi, ' ').trim()
  // "Changed!" is a word, "Changed2024!" a password.
  const text = /\d/.test(written) ? written : written.replaceAll('!', ' ').trim()
  return !/[^\p{L}\p{M}\d\s.,:;=?+/_()'"@-]/u.test(text) && text.split(/\s+/).every(isPlain)
}
