/** What a field holds at most. */
export interface TextRules {
  maxLength: number
  allowLineBreaks: boolean
}

export const lineBreaks = /[\r\n\u2028\u2029]+/g

/** What becomes of a text that comes from outside. */
export const fittingText = (text: string, { maxLength, allowLineBreaks }: TextRules): string => {
  const fitting = text.slice(0, maxLength)
  return allowLineBreaks ? fitting : fitting.replace(lineBreaks, ' ')
}
