export const joinUrl = (base: string, path: string): string =>
  `${base.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`

export interface SplitUrl {
  /** Scheme and authority as written. */
  origin: string
  /** Never empty. */
  path: string
  /** Query and fragment as written. */
  suffix: string
}

/** Nothing for a URL that is not absolute, such as "{{baseUrl}}/pets". */
export function splitUrl(url: string): SplitUrl | undefined {
  const match = /^((?:https?|wss?):\/\/[^/?#]*)([^?#]*)(.*)$/is.exec(url)
  return match ? { origin: match[1]!, path: match[2] || '/', suffix: match[3]! } : undefined
}
