import type { Native } from '../program/natives'
import { decided, plainTextOf, shaped } from '../program/values'

// Programs look at their own addresses before they add routes: what we know of a text decides which way they go.

/** What a test of two texts says, where we know both. */
export const asks =
  (test: (whole: string, part: string) => boolean): Native =>
  ({ self, args }) => {
    const [whole, part] = [self, args[0]].map((one) => (one?.is === 'text' ? plainTextOf(one) : undefined))
    return whole === undefined || part === undefined
      ? shaped({ type: 'boolean' })
      : decided(test(whole, part))
  }

/** The text before the first unknown part may already decide it. */
export const beginsWith: Native = ({ self, args }) => {
  const [whole, part] = [self?.is === 'text' ? self.text : undefined, plainTextOf(args[0])]
  const known = whole?.replace(/\u0001.*$/s, '') ?? ''
  const isOpen = whole === undefined || part === undefined || (known !== whole && part.startsWith(known))
  return isOpen && !(part && known.startsWith(part))
    ? shaped({ type: 'boolean' })
    : decided(known.startsWith(part!))
}
