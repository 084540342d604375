/**
 * Builds the notice about lost comments, naming at most five: seven end in `(+2)`.
 */
const mostComments = 5

export function textOfLostComments(comments: readonly string[]): string {
  const more = comments.length - mostComments
  const shown = comments.slice(0, mostComments).join(', ')
  return `Comments went with what they stood at: ${shown}${more > 0 ? ` (+${more})` : ''}.`
}
