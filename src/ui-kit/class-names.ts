/** A control's own class with what its caller adds. */
export const classNames = (...names: (string | undefined)[]): string => names.filter(Boolean).join(' ')
