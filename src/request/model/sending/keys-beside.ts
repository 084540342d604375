import { filledInHere, type RequestContext } from './request-context'
import type { RequestValues } from './request-values'

/** The values with the keys that the document wants beside a sign-in, unless somebody has typed them there. */
export function withKeys(values: RequestValues, context: RequestContext): RequestValues {
  const all = { ...values }
  for (const { key = '', value, in: location = 'header' } of Object.values(context.auth.keys ?? {})) {
    const place = location as 'header' | 'query' | 'cookie'
    const isTyped = Object.keys(all[place] ?? {}).some((name) => name.toLowerCase() === key.toLowerCase())
    if (value && !isTyped)
      all[place] = { ...all[place], [filledInHere(key, context)]: filledInHere(value, context) }
  }
  return all
}
