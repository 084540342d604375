import { mayNameSecret } from '../../base/secret-name'
import { isApiKey } from './credentials'

/** "Authorization", and whatever header of its own a service wants its key in. Another server gets none of them. */
export const isCredentialHeader = (name: string, value: string): boolean =>
  mayNameSecret(name) || isApiKey(name, value) || /^\s*(?:basic|bearer|digest|token)\s/i.test(value)
