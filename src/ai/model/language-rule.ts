const names: Record<string, string> = {
  zh: 'Simplified Chinese',
  'zh-TW': 'Traditional Chinese',
  hi: 'Hindi',
  id: 'Indonesian',
  ru: 'Russian',
  vi: 'Vietnamese',
  tr: 'Turkish',
  it: 'Italian',
  ja: 'Japanese',
  ko: 'Korean',
  es: 'Spanish',
  fr: 'French',
  de: 'German',
  pt: 'Brazilian Portuguese',
  ar: 'Arabic',
}

/**
 * Ends every prompt and every request to mend a reply.
 *
 * @param language the short code of a reply language, never "auto"
 */
export function languageDirective(language: string): string {
  const name = names[language] ?? 'standard American English'
  return `
IMPORTANT LANGUAGE RULE: Write all conversational text (messages, summaries, descriptions, questions and plan explanations) in ${name}. Keep to that one language in this response and in every later turn unless the user explicitly switches, and never mix languages inside one reply. Keep card titles, action ids, method names, JSON keys and technical identifiers in English.`
}
