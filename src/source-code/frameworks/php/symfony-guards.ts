/*
 * Collects in `contract.guards` what can stop a request on its way to a handler or inside it.
 * `noteGuards` adds to that list step by step, and a later step looks at what earlier ones have
 * put there, so their order counts. `accessOf` reduces a mark to an `Access`, and `guardFor` turns
 * this into a guard together with the sign-ins found for the path.
 */
import type { FunctionCode, Mark } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import { itemsOf, type Located, oneOf, plainTextOf, type Value } from '../../program/values'
import { judgeHandler } from '../../sign-in/anonymous/judge'
import { type Chain, handlers, waysThrough } from '../../sign-in/anonymous/ways'
import { marksRefuse } from '../../sign-in/refusing'
import type { Marks } from '../marks'
import type { Reading } from '../routes'
import { accessAt, signInsAt } from './symfony-access'
import { accessFor, requestOf, symfonyLanguage } from './symfony-anonymous'
import { mayBeRefused } from './symfony-listeners'
import { type Access, accessBy, both } from './symfony-permissions'

// Who may call a handler: first the settings say it, then what stands above it, and last its own code.

/**
 * @param asking the marks that ask for a permission, with their meaning
 * @param others all other marks
 * @param name what the program calls the route
 */
export function noteGuards(
  reading: Reading,
  marks: Marks,
  asking: readonly Mark[],
  others: readonly Mark[],
  handler: Located<'function'>,
  name: string | undefined,
): void {
  const { contract, tracer, path } = reading
  noteSettings(reading, name)
  const by = signInsAt(tracer, path)
  // A mark with `methods: ['POST']` says nothing about a GET request and is dropped; one without
  // methods counts for every request.
  const demanded = asking.flatMap((mark) => {
    const methods = marks.named(mark, 'methods')
    const listed = methods ? [plainTextOf(methods) ?? itemsOf(methods).map(plainTextOf)].flat() : []
    return listed.length > 0 && !listed.includes(contract.method) ? [] : accessOf(reading, marks, mark)
  })
  if (demanded.length > 0) contract.guards.push(guardFor(both(demanded), by))
  if (wantsUser(handler.code)) contract.guards.push(guardFor('signed in', by))
  if (marksRefuse(tracer, others, handler.scope.module) || mayBeRefused(tracer, handler))
    contract.guards.push({ does: 'unknown' })
  const language = symfonyLanguage(by)
  const chain: Chain = {
    language,
    handOver: (way) => requestOf(way, by, handler.code),
    asked: { method: contract.method, path: '' },
    functions: [handler],
    hasHandler: true,
  }
  // The chain is stored before the early return below, so it is there for a contract whose handler
  // isn't judged, too.
  handlers.set(contract, chain)
  // Once a guard surely asks for a sign-in, the code of the handler can't open the route again.
  // `asks some` and `unknown` leave the question open, so the handler is still judged.
  if (contract.guards.some(({ does }) => does === 'asks')) return
  contract.guards.push(judgeHandler(tracer, language, waysThrough(tracer, chain)))
}

/** What the settings say of an address. */
export function noteSettings({ contract, tracer, path }: Reading, name: string | undefined): void {
  // No access found means that the settings are silent, and no guard is added; that differs from
  // `everybody`, which adds one that passes.
  const access = accessAt(tracer, contract.method, path, name)
  if (access) contract.guards.push(guardFor(access, signInsAt(tracer, path)))
}

const asked = { 'signed in': 'asks', some: 'asks some', everybody: 'passes', unknown: 'unknown' } as const

/**
 * The first sign-in becomes `by` and the others its alternatives. Both are left out where
 * everybody may call, or where no sign-in is known.
 */
export const guardFor = (access: Access, [by, ...or]: readonly SignIn[]): Guard => ({
  does: asked[access],
  ...(by && access !== 'everybody' && { by, or }),
})

/** `#[CurrentUser] User $user`, `UserInterface $user` */
const wantsUser = ({ parameters }: FunctionCode): boolean =>
  parameters.some(
    ({ marks, type, value }) =>
      type?.is === 'named' &&
      !value &&
      (/(?:^|\\)UserInterface$/.test(type.name) ||
        marks.some(({ name }) => /(?:^|\\)CurrentUser$/.test(name))),
  )

/** `#[IsGranted('edit', 'order')]`, `#[IsGranted(new Expression('…'))]`, `@Security("is_granted('edit', order)")` */
function accessOf({ tracer }: Reading, marks: Marks, mark: Mark): Access {
  const said = marks.value(mark, 'attribute', 'expression', 'value')
  const granted = (attribute: string) => accessFor(tracer, attribute)
  const byExpression = (value: Value | undefined): Access => {
    const text = plainTextOf(value)
    return text === undefined ? 'unknown' : accessBy(text, granted)
  }
  // The text of `Security` is an expression as it stands, while a plain text in the other marks is
  // the name of one permission.
  if (mark.name === 'Security') return byExpression(said)
  const one = oneOf(said)
  // One name and a list of names end in the same flat list, and `both` combines what they demand.
  const needed = [plainTextOf(one) ?? itemsOf(one).map(plainTextOf)].flat()
  if (needed.length > 0) return both(needed.map((text) => accessFor(tracer, text)))
  // `new Expression('…')` has no plain text itself; its first argument holds the expression.
  // Whatever else can't be read is `unknown`, not open.
  return one.is === 'outside' && one.path.includes('Expression') ? byExpression(one.args?.[0]) : 'unknown'
}
