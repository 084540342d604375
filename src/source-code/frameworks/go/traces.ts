import type { Contract, Reply } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { Input, type Value } from '../../program/values'

// What middleware leaves in a contract. The same stands before many handlers, and is followed only for the first.

const collected = ['called', 'handedTo', 'ownHeaders', 'gaps'] as const
const inputs = ['header', 'query', 'cookie'] as const
/** Middleware that leaves something there is followed for each handler. */
const others = ['methodsNamed', 'addresses', 'endings', 'needed', 'bodyTypes', 'guards'] as const

interface Trace {
  plain: [string, unknown][]
  added: { to: (typeof collected)[number]; names: string[] }[]
  asked: { of: (typeof inputs)[number]; members: [string, Input][] }[]
  helpers: Contract['helpers']
  replies: Reply[]
  readBefore: Contract['readBefore']
}

const known = once((): Map<Value, Map<string, Trace | undefined>> => new Map())

const plainIn = (contract: Contract): [string, unknown][] =>
  Object.entries(contract).filter(([, one]) => typeof one !== 'object' || one === null)

const countIn = (contract: Contract): string =>
  [...others.map((name) => contract[name]), contract.path.members, contract.body.members]
    .map((one) => ('size' in one ? one.size : one.length))
    .join()

/** Follows middleware, or does what that did before. @param isSame whether it treats all addresses alike */
export function leaveTrace(
  tracer: Tracing,
  middleware: Value,
  where: string,
  follow: () => void,
  isSame: () => boolean,
): void {
  const { contract } = tracer
  const own = known(tracer).get(middleware) ?? new Map<string, Trace | undefined>()
  known(tracer).set(middleware, own)
  const trace = own.get(where)
  if (trace) return void replay(contract, trace)
  const before = new Map(plainIn(contract))
  const count = countIn(contract)
  const sets = collected.map((name) => new Set<string>(contract[name]))
  const members = inputs.map((name) => new Set(contract[name].members.keys()))
  const helpers = new Set(contract.helpers.keys())
  const replies = contract.replies.length
  const { readBefore, hangsOnAddress: wasSeen } = contract
  contract.hangsOnAddress = undefined
  follow()
  const isSeen = contract.hangsOnAddress === true
  contract.hangsOnAddress ??= wasSeen
  if (own.has(where) || countIn(contract) !== count || (isSeen && !isSame()))
    return void own.set(where, undefined)
  own.set(where, {
    plain: plainIn(contract).filter(([name, value]) => before.get(name) !== value),
    added: collected.map((to, at) => ({ to, names: [...contract[to]].filter((one) => !sets[at]!.has(one)) })),
    asked: inputs.map((of, at) => ({
      of,
      members: [...contract[of].members].flatMap(([name, one]) =>
        members[at]!.has(name) ? [] : [[name, copyOf(one)]],
      ),
    })),
    helpers: new Map([...contract.helpers].filter(([code]) => !helpers.has(code))),
    replies: contract.replies.slice(replies),
    readBefore: contract.readBefore === readBefore ? undefined : contract.readBefore,
  })
}

function copyOf({ members, ...rest }: Input): Input {
  return Object.assign(new Input(rest.usual, new Map(members)), rest)
}

function replay(contract: Contract, { plain, added, asked, helpers, replies, readBefore }: Trace): void {
  Object.assign(contract, Object.fromEntries(plain))
  for (const { to, names } of added) for (const name of names) (contract[to] as Set<string>).add(name)
  for (const { of, members } of asked)
    for (const [name, one] of members)
      if (!contract[of].members.has(name)) contract[of].members.set(name, copyOf(one))
  for (const [code, module] of helpers) contract.helpers.set(code, module)
  contract.replies.push(...replies.map((one) => ({ ...one })))
  contract.readBefore = readBefore ?? contract.readBefore
}
