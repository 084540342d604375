import type { Guard, SignIn } from '../../program/contract'
import { signInWithHeader } from '../../sign-in/sign-ins'
import type { Reading } from '../routes'
import { askedOf, type Met, metAt, seenBy } from './filter-outcomes'
import { standsBefore } from './gateways'
import { goTogether, holdsFor } from './modules'
import type { Asked } from './request-matchers'
import { type Chain, chainsOf, decided, inAll, taking } from './security-chains'
import { sessionCookie } from './sign-in'
import { usualSignIns } from './usual-chain'

// What the chains of Spring Security do with a request: those of a gateway, and then that of the program.

export const withWays = ([by, ...or]: readonly SignIn[]): Pick<Guard, 'by' | 'or'> => (by ? { by, or } : {})

interface Chained {
  guards: Guard[]
  /** What the filters do that the program has put into them. */
  met: Met[]
  /** The program opens this address, or one of a few, and not just all that it has. */
  isOpened: boolean
  /** A rule names the address for that. */
  isNamed: boolean
  isStateless: boolean
  isUntold?: boolean
}

/** Samples beside a program show how to build on it. */
const isSample = /(?:^|\/)(?:samples?|examples?|demos?)\//

export function chainedAt(reading: Reading): Chained {
  const { tracer, route } = reading
  const { path: file } = route.module
  const isBefore = (one: Chain) => standsBefore(tracer, one.file, file)
  const all = chainsOf(tracer).filter(
    (one) =>
      (isBefore(one) || holdsFor(tracer.program, one.file, file)) &&
      (!isSample.test(one.file) || isSample.test(file)),
  )
  const groups = [all.filter(isBefore), all.filter((one) => !isBefore(one))].filter((some) => some.length > 0)
  const found = groups.map((some) => takenBy(seenBy(reading, some[0]!.file)!, some))
  const isOwn =
    found.length === 0 && !chainsOf(tracer).some((one) => goTogether(tracer.program, one.file, file))
  const usual = isOwn ? usualSignIns(tracer, file) : undefined
  if (usual)
    return {
      guards: [{ does: 'asks', ...withWays(usual) }],
      met: [],
      isOpened: false,
      isNamed: false,
      isStateless: false,
    }
  return {
    guards: found.flatMap((one) => one.guards),
    met: found.flatMap((one) => one.met),
    isOpened: found.at(-1)?.isOpened ?? false,
    isNamed: found.at(-1)?.isNamed ?? false,
    isStateless: found.length > 0 && found.every((one) => one.isStateless),
    isUntold: found.some((one) => one.isUntold),
  }
}

function takenBy(reading: Reading, some: readonly Chain[]): Chained {
  const asked = askedOf(reading)
  const { chains, isSure } = taking(some, asked)
  const all = chains.map((one) => ({ ...decided(one, asked), isPerhaps: one.isPerhaps }))
  // What opens everything where no settings choose another chain is for whoever develops the program.
  const isFallback = (one: (typeof all)[number]) => one.isPerhaps && one.does === 'passes' && !one.isNamed
  const decisions = all.some((one) => one.does === 'asks') ? all.filter((one) => !isFallback(one)) : all
  const [first, ...others] = new Set([
    ...decisions.map((one) => one.does),
    ...(isSure ? [] : ['passes' as const]),
  ])
  const does = others.length > 0 ? 'unknown' : first!
  noteForgery(reading, chains, asked)
  const headers = [...new Set(chains.flatMap((one) => one.headers))]
  // Beside a sign-in, a header is one more thing to send; where anybody may come, it is all that tells who asks.
  for (const name of does === 'passes' ? [] : headers) needHeader(reading, name)
  const alone = (does === 'passes' ? headers : []).map(
    (name): Met => ({ does: 'asks', by: signInWithHeader(name) }),
  )
  const asking = chains.filter((_, at) => all[at]!.does !== 'passes')
  // Where nothing is asked for, methods may ask themselves: the chain still finds out who sends a request.
  const telling = asking.length > 0 ? asking : chains.filter(({ filters }) => filters.length === 0)
  const ways = inAll(telling.flatMap((one) => (one.ways.length > 0 ? [one.ways] : [])))
  return {
    guards: [{ does, ...withWays(ways) }],
    met: [...alone, ...chains.flatMap(({ filters }) => filters.map((one) => metAt(reading, one)))],
    isOpened: does === 'passes' && decisions.some(({ isNarrow }) => isNarrow),
    isNamed: does === 'passes' && decisions.some(({ isNamed }) => isNamed),
    isStateless: chains.length > 0 && chains.every((one) => one.isStateless),
    isUntold: chains.some((one) => one.isUntold),
  }
}

/** One more thing that a request has to bring. */
export const needHeader = ({ contract }: Reading, name: string): void =>
  void Object.assign(contract.header.get(name), { schema: { type: 'string' }, required: true })

/** Unless a program says otherwise, whoever changes something has to send the token that its session has. */
function noteForgery({ tracer, contract, route }: Reading, chains: readonly Chain[], asked: Asked): void {
  const isSafe = /^(?:GET|HEAD|OPTIONS)$/.test(contract.method)
  for (const { forgery, ways } of isSafe ? [] : chains) {
    const isBearer = ({ name }: SignIn) => name === 'bearerAuth'
    // A browser can't send tokens for others.
    const isNeedless = ways.length > 0 && ways.every(isBearer)
    if (!forgery || isNeedless || forgery.spared.some((one) => one.fits(asked))) continue
    const input = contract.header.get(forgery.header)
    input.schema = { type: 'string' }
    input.required = !forgery.isForSome && !ways.some(isBearer)
    if (!input.required) continue
    // People have a session before they sign in; other tokens are compared with a cookie of their own.
    const cookie = forgery.header === 'X-XSRF-TOKEN' ? 'XSRF-TOKEN' : sessionCookie(tracer, route.module.path)
    Object.assign(contract.cookie.get(cookie), { schema: { type: 'string' }, required: true })
  }
}
