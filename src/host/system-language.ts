/**
 * The language that the user's Linux speaks: browsers without packages for it say that it is English. Elsewhere they
 * know better.
 */
export function systemLanguage(
  { LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv = process.env,
): string | undefined {
  const locale = (LC_ALL || LC_MESSAGES || LANG || '').split('.')[0]!
  if (process.platform !== 'linux' || /^(?:C|POSIX)?$/.test(locale)) return undefined
  const tag = LANGUAGE.split(':')[0] || locale
  return /^[\w-]+$/.test(tag) ? tag : undefined
}
