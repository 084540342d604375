const irregular: Record<string, string> = { person: 'people', child: 'children', data: 'data', news: 'news' }

/** What several of a thing are called in addresses. */
export function pluralOf(word: string): string {
  if (irregular[word]) return irregular[word]
  if (/[^aeiou]y$/.test(word)) return `${word.slice(0, -1)}ies`
  return `${word}${/(?:s|x|z|ch|sh)$/.test(word) ? 'es' : 's'}`
}
