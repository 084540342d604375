import type { Contract, Reply } from '../program/contract'
import { type Input, oneOf, type Value } from '../program/values'
import { isHarmless } from '../sign-in/names'
import { showAddress } from './addresses-seen'
import { isBlind } from './handler-code'
import { judgeByWords } from './middleware-by-words'
import { replyToErrors } from './replies'
import type { Reading } from './routes'

// What stands before the handlers of frameworks whose handlers are plain functions.

/** A middleware must leave enough for the handler. */
const steps = 2000

/**
 * Follows one with what the framework hands it.
 * @param below what it sees of the address, if it stands before several
 */
export function followMiddleware(
  reading: Reading,
  handler: Value,
  below: string | undefined,
  args: () => Value[],
): void {
  const { tracer, contract, route } = reading
  const one = oneOf(handler)
  if (isBlind(tracer, one)) return
  showAddress(reading, below)
  tracer.thrown = []
  const replies = contract.replies.length
  // `app.use('/parcels/search', named)` is for one address, and what it wants is needed there.
  const leaveInputs = inputsBefore(contract, below !== undefined && !/^\/?$/.test(below))
  const leave = () => {
    keepRefusals(reading, replies)
    leaveInputs()
  }
  // Some frameworks have said already what all of them do with an anonymous request.
  if (contract.guards.length > 0) {
    const { isCut } = contract
    tracer.limited(steps, () => tracer.call(one, args(), route.module))
    // What it does for long is nothing that the handler answers.
    contract.isCut = isCut
    if (below !== undefined) for (const input of [contract.query, contract.body]) setRenewedAside(input)
    leave()
  } else if (judgeByWords(reading, one, args, steps, leave) === 'passed') return
  replyToErrors(reading)
}

/** It answers only those who have not signed in, with errors, or with what it would have said: `catch (error) { … }`. */
function keepRefusals({ contract, route }: Reading, replies: number): void {
  const isJudged = contract.guards.length > 0
  contract.endStatus()
  // `res.status(200).json({ next: '/consent' })` sends some away: what the operation gives, its handler says.
  const isOfOthers = ({ isUsual, status }: Reply) => isUsual || (isJudged && /^2/.test(status))
  const own = contract.replies.splice(replies).filter((one) => !isOfOthers(one))
  contract.replies.push(...own.map((one) => ({ ...one, isBefore: true, isByAddress: contract.isSeen })))
  // `if (!(await sso.check(req, res))) return`: code that isn't here may have refused it.
  const mayBeRefused = [...contract.handedTo].some((name) => !isHarmless(name))
  if (mayBeRefused && route.module.language === 'javascript') contract.gaps.add('auth-unknown')
  contract.handedTo.clear()
  // It hands the request on, whatever its method.
  contract.isHandedOn = false
}

/**
 * What a request brings as far as it is known before a middleware: what only that looks at is no part of the operation.
 * @returns what to do behind the middleware
 */
function inputsBefore(contract: Contract, isForMany: boolean): () => void {
  const { query, header, body, bodyTypes } = contract
  const headers = new Set(header.members.keys())
  const types = new Set(bodyTypes)
  const before = [query, header, body].map((input) => ({ input, ...partsOf(input) }))
  const forget = isForMany ? takenSoFar(contract) : undefined
  return () => {
    if (contract.isSeen)
      for (const name of header.members.keys()) if (!headers.has(name)) contract.headersByAddress.add(name)
    // What looks at the body of all methods does not mean that this one has any.
    if (!/^(?:POST|PUT|PATCH)$/.test(contract.method))
      for (const type of bodyTypes) if (!types.has(type)) bodyTypes.delete(type)
    // Middleware that cleans or logs all input requires none of it.
    for (const { input, ...parts } of before) Object.assign(input, parts)
    forget?.()
  }
}

const partsOf = ({ isPassedOn, item, isMap }: Input) => ({ isPassedOn, item, isMap })

/**
 * `if (check(request.body, Owned).ok) …`: middleware for all routes checks whether a request has something, and the route
 * says what a body holds. Whether anybody has to send it is tried later.
 */
function takenSoFar({ query, body }: Contract): () => void {
  const { schema } = body
  const names = new Set(query.members.keys())
  return () => {
    if (schema) body.schema = schema
    else if (body.schema) {
      const { required: _, ...rest } = body.schema
      Object.assign(body, { schema: rest, takesMore: true })
    }
    for (const [name, one] of query.members)
      if (!names.has(name) && one.required) Object.assign(one, { required: undefined, isTested: true })
  }
}

/** `for (const name of ids) req.query[name] = Number(req.query[name])`: a route takes those that its handler reads. */
function setRenewedAside({ members, renewed, aside }: Input): void {
  for (const name of renewed) {
    const one = members.get(name)
    if (one?.required) continue
    if (one) aside.set(name, one)
    members.delete(name)
  }
  renewed.clear()
}
