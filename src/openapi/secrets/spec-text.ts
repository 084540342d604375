import { readSpec } from '../parse-spec'
import { updateSpecText } from '../update-spec'
import { publicPart } from './document'
import { publicProse } from './text'
import { withoutSecrets } from './without-secrets'

/**
 * The text of a document as its author wrote it, without its secrets: also without those that only their place gives
 * away, such as the example of a parameter called "X-Api-Key".
 */
export function publicSpecText(text: string): string {
  try {
    // The values are open then. What is left are the author's comments.
    return publicProse(updateSpecText(text, publicPart(readSpec(text).document)))
  } catch {
    // It can't be read, or one of its aliases stands for a secret as well.
    return withoutSecrets(text)
  }
}
