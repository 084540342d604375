/** A text as a piece of a regular expression that finds it, with whatever flags. */
export const literalPattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
