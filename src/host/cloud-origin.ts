import { builtInCloud } from '../base/web-addresses'

/** Where documentation is published; empty where no such service is set up. */
export function cloudOrigin(): string {
  const address = process.env.KORRINDAL_CLOUD || builtInCloud
  return URL.canParse(address) ? new URL(address).origin : ''
}
