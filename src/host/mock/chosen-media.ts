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
  /** What names a kind more closely decides over it. */
  const qualityOf = (media: string): number => {
    const type = mediaTypeOf(media)
    const names = [type, plainType(type), `${type.split('/')[0]}/*`, '*/*']
    for (const name of names) {
      const range = ranges.find((each) => each.type === name || plainType(each.type) === name)
      if (range) return range.quality
    }
    return 0
  }
  return documented.toSorted((one, other) => qualityOf(other) - qualityOf(one))[0]
}

/** Of "application/vnd.pets+json" the part that every reader of JSON knows. */
const plainType = (type: string): string => type.replace(/\/.*\+/, '/')
