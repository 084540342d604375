/** A model that the user has: any service that speaks chat completions. */
export interface OwnModel {
  /** What stands before "/chat/completions". */
  address: string
  model: string
  /** Empty for services that ask for none. */
  key: string
}

const scheme = /^[a-z][a-z\d+.-]*:\/\//i
const nearby =
  /^(?:[^/]*\/\/)?(?:localhost|[\d.]+|\[[\da-f:]+\]|[^./]+|[^/]+\.(?:local|localhost|lan|internal))(?::\d+)?(?:\/|$)/i

/** On this machine or one near by: these seldom have a certificate, and their models take their time. */
export const isNearby = (address: string): boolean => nearby.test(address)

/** The address of a service as it was typed or copied from its documentation, the likeliest meaning first. */
export function addressesMeant(typed: string): string[] {
  const text = typed.trim()
  const full = scheme.test(text) ? text : `${isNearby(text) ? 'http' : 'https'}://${text}`
  if (!URL.canParse(full) || !/^https?:/i.test(full)) throw new Error(`"${text}" is no web address.`)
  const { origin, pathname, username, password } = new URL(full)
  if (username || password) throw new Error('Enter the key in its own field, not in the address.')
  const path = pathname.replace(/(?:\/chat\/completions)?\/*$/, '')
  return path ? [origin + path] : [`${origin}/v1`, origin]
}
