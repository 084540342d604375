import { hole } from '../program/values'
import type { Reading } from './routes'

// Middleware may look at the address: some let a few addresses pass, and refuse all others.

/** @param below what it sees of the address, if it stands before several */
export function showAddress({ contract, path }: Reading, below: string | undefined): void {
  contract.seen = below === undefined ? undefined : { whole: withHoles(path), below: withHoles(below) }
  contract.isSeen = false
}

/** Of a variable only the running program knows what it is. */
const withHoles = (path: string): string =>
  path.replace(/\{(\w*)[^}]*\}|:(\w+)(?:\([^)]*\))?[?*+]?/g, (_, one?: string, other = '') =>
    hole(one || other),
  )
