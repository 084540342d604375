import { isRecord } from './record'

/** One JSON text for equal values, in whatever order their members stand. */
export const canonicalJson = (value: unknown): string | undefined =>
  JSON.stringify(value, (_, part) =>
    isRecord(part) && !isInOrder(Object.keys(part))
      ? Object.fromEntries(Object.entries(part).sort(([one], [other]) => (one < other ? -1 : 1)))
      : part,
  )

const isInOrder = (names: readonly string[]) => names.every((one, at) => at === 0 || names[at - 1]! < one)
