/** What the user may write into a field. */
export interface TextRules {
  maxLength: number
  allowLineBreaks: boolean
}

export const lineBreaks = /[\r\n\u2028\u2029]+/g

/**
 * The owner's text as a field shows it. It is never cut, however little may be typed: whoever changes its first letter
 * would lose the rest.
 */
export const shownText = (text: string, { allowLineBreaks }: TextRules): string =>
  allowLineBreaks ? text : text.replace(lineBreaks, ' ')
