/** A character's code, as the reader compares them. */
export const code = (char: string) => char.charCodeAt(0)
export const tab = 9
export const lineFeed = 10
export const carriageReturn = 13
export const space = 32
/** Stands behind the last character. */
export const end = -1

export const isBlank = (char: number) => char === space || char === tab
export const isBreak = (char: number) => char === lineFeed || char === carriageReturn
export const isGap = (char: number) => isBlank(char) || isBreak(char) || char === end
export const isFlowIndicator = (char: number) =>
  char === code(',') || char === code('[') || char === code(']') || char === code('{') || char === code('}')
