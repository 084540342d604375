const irregular: Record<string, string> = {
  person: 'people',
  child: 'children',
  data: 'data',
  news: 'news',
  series: 'series',
  movie: 'movies',
  cookie: 'cookies',
}

/** What several of a thing are called in addresses. */
export function pluralOf(word: string): string {
  const known = Object.entries(irregular).find(([one]) => word.toLowerCase().endsWith(one))
  // "Person" begins as it is written.
  if (known) return word.slice(0, 1 - known[0].length) + known[1].slice(1)
  if (/[^aeiou]y$/.test(word)) return `${word.slice(0, -1)}ies`
  if (/(?:[lr]|lea|loa|thie)f$|(?:kni|wi|li)fe$/.test(word)) return word.replace(/fe?$/, 'ves')
  return `${word}${/(?:s|x|z|ch|sh)$/.test(word) ? 'es' : 's'}`
}

/** What one of them is called, as `{user}` in `/users/{user}`; what ends like one is one. */
export function singularOf(word: string): string {
  const known = Object.entries(irregular).find(([, several]) => word.endsWith(several))
  if (known) return `${word.slice(0, -known[1].length)}${known[0]}`
  if (/(?:shel|hal|wol|sel|cal|lea|loa|thie)ves$/.test(word)) return word.replace(/ves$/, 'f')
  if (word.endsWith('ies')) return `${word.slice(0, -3)}y`
  if (/(?:ss|x|ch|sh|us)es$/.test(word) && !/(?:house|cause|clause|pause)s$/.test(word))
    return word.slice(0, -2)
  return /(?:ss|us|is)$/.test(word) ? word : word.replace(/s$/, '')
}
