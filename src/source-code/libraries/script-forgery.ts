import type { Knowledge, Native } from '../program/natives'
import { isTrue, itemsOf, membersOf, outside, plainTextOf, texts, type Value } from '../program/values'
import { each } from '../types/basics'
import { sessionCookie } from './script-sessions'

// Packages whose middleware refuses what changes something without the token of one of the program's pages.

interface Check {
  /** The cookie that the token belongs to; without one it is that of the session. */
  cookie: string | undefined
  /** Methods that need none. */
  spared: readonly string[]
}

const path = 'csurf()'

const make: Native = ({ tracer, args: [options] }) => {
  const said = membersOf(options)
  // `if (settings.checksForms) app.use(csurf())`, and tokens that come from a place of the program's own
  if (!tracer.isCertain || said.has('value')) return outside(path, { args: options ? [options] : [] })
  const kept = said.get('cookie')
  const cookie =
    isTrue(kept) || membersOf(kept).size > 0
      ? (plainTextOf(membersOf(kept).get('key')) ?? '_csrf')
      : undefined
  const spared = itemsOf(said.get('ignoreMethods')).flatMap((one: Value) => plainTextOf(one) ?? [])
  return outside(path, {
    data: { cookie, spared: spared.length > 0 ? spared : ['GET', 'HEAD', 'OPTIONS'] } satisfies Check,
  })
}

/** Forms may send it as a field, and there are other headers; this one does for all. */
const check: Native = ({ tracer, data }) => {
  if (!data) return undefined
  const { contract } = tracer
  const { cookie = sessionCookie(tracer), spared } = data as Check
  if (spared.includes(contract.method)) return undefined
  const needed = [contract.header.get('X-CSRF-Token'), ...(cookie ? [contract.cookie.get(cookie)] : [])]
  for (const one of needed) Object.assign(one, { schema: texts, required: true })
  return undefined
}

export const forgeryLibrary: Knowledge = {
  calls: { ...each('csurf csurf.default', make), [path]: check },
}
