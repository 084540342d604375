import type { JsonObject } from '../../../base/record'
import { named } from '../../code'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Located } from '../../program/values'
import { signInBy, signInWithCookie, signInWithHeader, signInWithQuery } from '../../sign-in/sign-ins'
import { schemasOf } from '../../types/schemas'
import { fill } from '../documented-answers'

// Comments that a generator of documentation reads: `// @Success 200 {object} models.Order "the order"`.

const answer = /^\s*\/\/\s*@(?:Success|Failure)\s+(\d{3})\s+\{(\w+)\}\s*((?:\[\])?[\w./]+)(\S*)/
const security = /^\s*\/\/\s*@Security\s+(\w+(?:\s*\|\|\s*\w+)*)\s*$/i

/** Fills what the code leaves open in its answers; what they hold beside a type, as `Page{data=Order}`, is not read. */
export function fillFromComments(tracer: Tracing, { code, scope: { module } }: Located<'function'>): void {
  const lines = tracer.program.excerpt(module.path, Math.max(1, code.line - 60), code.line - 1).split('\n')
  const schemas = schemasOf(tracer)
  const { contract } = tracer
  // `w.WriteHeader(202)`, and nothing else: whatever is said of it, there is no body.
  const isWhole = !contract.isHandedOn && !contract.isShown && !contract.isCut
  const ways: (SignIn | undefined)[] = []
  for (const line of lines.slice(lines.findLastIndex((one) => !/^\s*\/\//.test(one)) + 1)) {
    const names = security.exec(line)?.[1]?.split(/\s*\|\|\s*/) ?? []
    ways.push(...names.map((name) => schemesOf(tracer).get(name)))
    const [, status, kind, said = '', more] = answer.exec(line) ?? []
    if (!status || more) continue
    const item: JsonObject = schemas.ofType({ type: named(said.replace('[]', '')), module })
    const isMany = kind === 'array' || said.startsWith('[]')
    for (const reply of contract.replies)
      if (reply.status === status && (reply.mediaType || !isWhole) && Object.keys(item).length > 0)
        fill(reply, schemas, isMany ? { type: 'array', items: item } : item)
  }
  const known = ways.flatMap((one) => one ?? [])
  if (known.length === ways.length) contract.documentedSignIns = known
}

const definition =
  /^\/\/[ \t]*@securityDefinitions\.(basic|apikey)[ \t]+(\w+)((?:\n\/\/(?!.*@securityDefinitions).*)*)/gim

/** The ways to sign in that a program describes, by the names that it gives them. */
const schemesOf = once((tracer: Tracing): Map<string, SignIn> => {
  const { program } = tracer
  const found = new Map<string, SignIn>()
  for (const path of program.paths) {
    if (!path.endsWith('.go')) continue
    for (const [, kind, name, more = ''] of program.excerpt(path, 1, mostLines).matchAll(definition)) {
      const way = kind === 'basic' ? signInBy('basicAuth') : keyIn(more)
      if (way) found.set(name!, way)
    }
  }
  return found
})
/** These comments stand at the beginning of a program. */
const mostLines = 400

/** `@in header`, `@name X-Key` */
function keyIn(said: string): SignIn | undefined {
  const place = /@in[ \t]+(\w+)/.exec(said)?.[1]
  const name = /@name[ \t]+(\S+)/.exec(said)?.[1]
  if (!name) return undefined
  if (place === 'query') return signInWithQuery(name)
  if (place === 'cookie') return signInWithCookie(name)
  // These documents have no other word for a bearer token.
  return /^authorization$/i.test(name) ? signInBy('bearerAuth') : signInWithHeader(name)
}
