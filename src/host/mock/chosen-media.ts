import { mediaTypeOf } from '../../base/media-type'

/**
 * The kind of answer that a caller likes best, by its "Accept" header. Whoever likes none gets the first: programs ask for
 * kinds of their own, such as "application/vnd.pets+json", and read the plain one as well.
 */
export function chosenMedia(documented: readonly string[], accept = '*/*'): string | undefined {
  const ranges = accept.split(',').map((range) => ({
    type: mediaTypeOf(range),
    quality: Number(/;\s*q=([\d.]+)/i.exec(range)?.[1] ?? 1),
  }))
  /** What names a kind more closely decides over it; of two that are liked as much, the one that is named counts. */
  const likingOf = (media: string): { quality: number; isNamed: boolean } => {
    const type = mediaTypeOf(media)
    const names = [type, plainType(type), `${type.split('/')[0]}/*`, '*/*']
    for (const name of names) {
      const range = ranges.find((each) => each.type === name || plainType(each.type) === name)
      if (range) return { quality: range.quality, isNamed: range.type === type }
    }
    return { quality: 0, isNamed: false }
  }
  const liked = documented.map((media) => ({ media, ...likingOf(media) }))
  return liked.toSorted(
    (one, other) => other.quality - one.quality || Number(other.isNamed) - Number(one.isNamed),
  )[0]?.media
}

/** Of "application/vnd.pets+json" the part that every reader of JSON knows. */
const plainType = (type: string): string => type.replace(/\/.*\+/, '/')
