const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** For the text of a page, and for an attribute in quotes. */
export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"']/g, (character) => entities[character]!)

/** What `escapeHtml` has written, or somebody by hand. */
export const unescapeHtml = (text: string): string =>
  Object.entries(entities).reduceRight(
    (left, [character, entity]) => left.replaceAll(entity, character),
    text.replaceAll('&apos;', "'"),
  )
