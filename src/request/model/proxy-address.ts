import { userOf, withoutUser } from './address-user'

const hasScheme = (typed: string) => typed.includes('://')

/** Everybody writes host and port of a proxy alone. */
export const fullProxyAddress = (typed: string): string => (hasScheme(typed) ? typed : `http://${typed}`)

/** Whether a proxy whose address begins so can be used. */
export const isProxyProtocol = (protocol: string): boolean => /^(?:https?|socks(?:4a?|5h?)?):$/.test(protocol)

/** The password that may stand in the address. */
export const passwordInProxy = (typed: string): string => userOf(fullProxyAddress(typed))?.password ?? ''

/** The address without the name and password that may stand in it. */
export const withoutLogin = (typed: string): string =>
  hasScheme(typed) ? withoutUser(typed) : typed.replace(/^[^/?#]*@/, '')
