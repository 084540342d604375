const user = /^(\s*[a-z][a-z\d+.-]*:\/\/)([^/?#]*)@/i

/** User and password as somebody has typed them into an address. */
export function userOf(url: string): { username: string; password: string } | undefined {
  const [, , typed] = user.exec(url) ?? []
  if (!typed || typed === ':') return undefined
  const [, username = '', password = ''] = /^([^:]*):?(.*)$/s.exec(typed)!
  return { username: decoded(username), password: decoded(password) }
}

export const withoutUser = (url: string): string => url.replace(user, '$1')

/** Unlike the usual decoder this one leaves a lone "%" as it is. */
const decoded = (text: string): string =>
  new URLSearchParams(`x=${text.replace(/[&+]/g, encodeURIComponent)}`).get('x')!
