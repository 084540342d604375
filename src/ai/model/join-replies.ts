const longestOverlap = 400
/** A shorter one is chance: "},{" ends and begins many pieces. */
const shortestOverlap = 8

/** A reply and its continuation as one text, without what the model has written twice. */
export function joinReplies(start: string, rest: string): string {
  let length = Math.min(start.length, rest.length, longestOverlap)
  while (length >= shortestOverlap && !start.endsWith(rest.slice(0, length))) length--
  return start + (length >= shortestOverlap ? rest.slice(length) : rest)
}
