import { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { allOf, type Outside, oneOf, outside, type Value } from '../../program/values'
import { answerWith } from '../answered-value'
import type { Reading } from '../routes'

// One file beside the folder of the routes stands before all of them, or before those that it names.

const refuses = /\b40[13]\b|unauthori[sz]ed|getToken|withAuth|auth\w*\(|sign_?-?in|log_?-?in/i

/** `matcher: ['/api/:path*']` names those; one that names what it leaves out means all others. */
function standsBefore(source: string, path: string): boolean {
  const [, said] = /\bmatcher\s*:\s*(\[[^\]]*\]|['"`][^'"`]*['"`])/.exec(source) ?? []
  const matchers = Array.from((said ?? '').matchAll(/['"`]([^'"`]*)['"`]/g), ([, one]) => one!)
  if (matchers.length === 0) return true
  return matchers.some((one) => {
    const [, free] = /\(\?!([^)]*)\)/.exec(one) ?? []
    if (free !== undefined) return !free.split('|').some((part) => part && path.startsWith(`/${part}`))
    return path.startsWith(one.replace(/\/?[:(*].*$/s, ''))
  })
}

/** Those of these files that may refuse requests before a route answers. */
export const gatesIn = (
  { program }: Tracing,
  names: readonly string[],
  standsThere: (source: string) => boolean = () => true,
): Outside[] =>
  names.flatMap((name) => {
    const source = program.has(name) ? program.excerpt(name, 1, Number.POSITIVE_INFINITY) : ''
    return refuses.test(source) && standsThere(source) ? [outside('next.middleware')] : []
  })

/** Middleware that may refuse requests before this file's routes answer. */
export const middlewareBefore = (tracer: Tracing, root: string, path: string): Outside[] =>
  ['middleware', 'proxy'].flatMap((name) =>
    [`${root}${name}.ts`, `${root}${name}.js`].flatMap((file) =>
      gatesIn(tracer, [file], (source) => standsBefore(source, path)).map((gate) => {
        const module = tracer.program.module(file)
        const found = module && [name, 'default'].map((one) => tracer.names.exported(module, one, 'value'))
        const does = found?.find(Boolean)
        return does ? { ...gate, args: [does] } : gate
      }),
    ),
  )

/** What it does itself: it only matters for who may call a route. */
export const followed = (guard: Value): Value =>
  (guard.is === 'outside' && guard.path === 'next.middleware' && guard.args?.[0]) || guard

const steps = 2000

/** What it answers those whom it refuses. */
export function noteRefusals({ tracer, contract, guards, route }: Reading): void {
  if (contract.guards.at(-1)?.does !== 'asks') return
  for (const guard of guards) {
    const does = oneOf(followed(guard))
    if (does.is !== 'function') continue
    const own = new Contract(contract.method)
    own.isAnswering = true
    tracer.contract = own
    try {
      const value = tracer.limited(steps, () => tracer.call(does, [outside('next.Request')], route.module))
      for (const one of allOf(value)) answerWith(own)(one)
    } finally {
      tracer.contract = contract
    }
    const refusals = own.replies.filter(({ status }) => /^40[13]$/.test(status))
    contract.replies.push(...refusals.map((one) => ({ ...one, isBefore: true })))
  }
}
