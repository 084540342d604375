import type { Tracing } from '../program/natives'
import { once } from '../program/once'

/** What asks for something may leave it out, whatever is answered later. */
const isAsking = /^(?:req|filter|param|quer|input|opt|body|payload|form|arg|cmd|conf|cfg|f$|q$|r$)/i

/**
 * `Failed: result.ErrorCode != ""`: the names of fields that a program knows to be empty at times. A text type of Go
 * with constants is no closed list, and where nothing was set, an empty text is written.
 */
export const emptiedFields = once(({ program }: Tracing): ReadonlySet<string> => {
  const found = new Set<string>()
  for (const path of program.paths)
    if (path.endsWith('.go'))
      for (const [, owner, name] of program.source(path).matchAll(/\b(\w{1,60})\.([A-Z]\w{0,60}) != ""/g))
        if (!isAsking.test(owner!)) found.add(name!)
  return found
})
