/** Whether a text is a page for people. Where a program should answer, it is mostly one to sign in at. */
export const isWebPage = (text: string): boolean => /^\s*<(?:!doctype html|html)\b/i.test(text)

/** Whether such a page asks who its reader is. */
export const isSignInPage = (text: string): boolean =>
  isWebPage(text) &&
  /type=["']?password|\bSAMLRequest\b|<title>[^<]*\b(?:sign|log)[ -]?[io]n\b/i.test(text.slice(0, 200_000))
