import { startOf } from '../../base/clipped'
import { publicSpecText } from '../../openapi/secrets/spec-text'
import { type Room, usualRoom } from './room'
import { buildTargetContext } from './target-context'

/** How a request shows the document to the model. */
export interface SpecBudget {
  /** The whole text, its inventory, or as much of the text as has room; never with its secrets. */
  spec: string
  isWhole: boolean
  /** The operation that is worked on: see `buildTargetContext`. */
  targetContext?: string
  /** What the model should know of what it doesn't see. */
  note?: string
}

const longestWithoutDigest = 200_000

/** @param digest the document's inventory: see `digestFor` */
export function budgetSpecForPrompt(
  text: string,
  digest?: string,
  target?: string,
  { spec: longestSpec, target: longestTarget }: Pick<Room, 'spec' | 'target'> = usualRoom,
): SpecBudget {
  const targetContext = target ? buildTargetContext(text, target, longestTarget) : undefined
  const budget = (spec: string, note?: string): SpecBudget => ({
    spec,
    isWhole: text.length <= longestSpec,
    ...(targetContext && { targetContext }),
    ...(note && { note }),
  })
  if (text.length <= longestSpec) return budget(publicSpecText(text))
  if (digest?.trim()) {
    return budget(
      startOf(digest, longestSpec),
      targetContext
        ? 'The document is large: a compact global inventory is provided together with the complete bounded context of the selected operation and its referenced schemas. The target context is authoritative for the active edit. Find other operations with spec.listOperations and words in the language of the document.'
        : 'The document is large: a compact inventory is provided. It lists the endpoints whose words are most like those of the question, which may be in another language: find others with spec.listOperations and "search", in the words of the document. Do not invent details that are not visible; read an operation with spec.getOperation before you answer for it or edit it.',
    )
  }
  if (text.length > longestWithoutDigest) {
    throw new Error(
      'The document is too large for this assistant request. Reduce its size before continuing.',
    )
  }
  return budget(
    startOf(publicSpecText(text), longestSpec),
    'The document was truncated for size. Use the selected target context when it is available.',
  )
}
