const secretName = /password|passphrase|secret|token|api[_-]?key|authorization|cookie/i

/** Whether what goes by this name is a secret, whatever else is said of it. */
export const isSecretName = (name: string): boolean => secretName.test(name)

const alwaysSecret = /password|passphrase|secret|api[_-]?key|authorization|cookie/i

/** "pageToken" and "max_tokens" open no door. */
const openToken = /(?:page|next|prev|previous|continuation|sync|cursor|max|min|total) tokens?$/

/** Letters and digits in no order that a person would choose. */
const looksRandom = (value: unknown): boolean =>
  typeof value === 'string' && /^(?=.*\d)(?=.*[a-z])[\w+/=.~-]{12,}$/i.test(value)

/**
 * Whether the value under this name is a secret. To be asked where it would be lost else: "token_type: bearer" has a
 * secret name, but tells nothing.
 */
export function isSecretValue(name: string, value: unknown): boolean {
  if (!isSecretName(name)) return false
  if (alwaysSecret.test(name)) return true
  const words = name.replace(/([a-z\d])([A-Z])/g, '$1 $2').replace(/[^a-z\d]+/gi, ' ')
  const spoken = words.trim().toLowerCase()
  if (openToken.test(spoken)) return false
  return /tokens?$/.test(spoken) ? typeof value !== 'boolean' : looksRandom(value)
}
