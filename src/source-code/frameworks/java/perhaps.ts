// What holds, what doesn't, and what only the running program knows.

export type Perhaps = boolean | undefined

export const someHold = (all: readonly Perhaps[]): Perhaps =>
  all.includes(true) || (all.includes(undefined) ? undefined : false)

export const allHold = (all: readonly Perhaps[]): Perhaps =>
  all.includes(false) ? false : all.includes(undefined) ? undefined : true

export const negated = (one: Perhaps): Perhaps => (one === undefined ? undefined : !one)
