import { templateNames } from '../../openapi/path-template'
import type { Statement } from '../code'
import { codeOf } from '../frameworks/handler-code'
import type { PathForm } from '../frameworks/path-styles'
import type { FoundRoute, Route } from '../frameworks/routes'
import { docText } from '../languages/reading'
import { Contract, formType } from '../program/contract'
import type { Program } from '../program/program'
import type { Tracer } from '../program/tracer'
import { hasHole } from '../program/values'
import { judge } from '../sign-in/guards'
import { noteNeeded } from './needed-inputs'
import { firstSentence } from './operation-of'

/** A handler that takes more steps than this says nothing new; where there are many, each gets its share. */
const [leastSteps, mostSteps, allSteps] = [4000, 100_000, 20_000_000]
/** After so many steps in all, each further handler gets just enough for what it says itself. */
const [mostOfAll, lateSteps] = [6_000_000, 500]

/** What a route does in one of the places where its router stands. */
interface Mounted {
  guards: FoundRoute['guards']
  /** What the address must have in common with this one for the route to do the same there. */
  form: string
  contracts: Contract[]
  /** Whether that is so, as far as we know by now. */
  isSame: boolean
}

/** What the code of each route says. */
export class Contracts {
  readonly #steps: number
  #spent = 0
  /** The first of those that got few steps, and how many they are. */
  late: { first: Route; count: number } | undefined
  /** By routes whose router stands in several places. */
  readonly #mounted = new Map<Route, Mounted[]>()

  constructor(
    private readonly tracer: Tracer,
    found: readonly FoundRoute[],
    private readonly most = mostOfAll,
  ) {
    const routes = new Set<Route>()
    for (const { route } of found) {
      if (routes.has(route)) this.#mounted.set(route, [])
      routes.add(route)
    }
    this.#steps = Math.min(mostSteps, Math.max(leastSteps, allSteps / routes.size))
  }

  /**
   * A route does the same wherever its router stands, unless its code looks at the address. Most only log that, or count
   * requests by it: where `/v1` and `/v2` agree, `/v3` does.
   */
  of(found: FoundRoute, form: PathForm): Contract[] {
    const { guards } = found
    const own = JSON.stringify([templateNames(form.path), form.types, hasHole(found.path), found.isAdrift])
    const ofVersions = `${own} ${found.path.replace(/\d+/g, '')}`
    const mounted = this.#mounted.get(found.route)
    const known = mounted?.find(
      (one) =>
        (one.form === own || one.form === ofVersions) &&
        one.guards.length === guards.length &&
        one.guards.every((guard, at) => guard === guards[at]),
    )
    if (known?.isSame) return known.contracts
    const contracts = this.#follow(found, form)
    for (const one of contracts) this.#complete(one, form.path)
    if (known) known.isSame = told(contracts) === told(known.contracts)
    else if (contracts.every(({ hangsOnAddress }) => hangsOnAddress !== undefined)) {
      const isSame = contracts.every(({ hangsOnAddress }) => !hangsOnAddress)
      mounted?.push({ guards, form: isSame ? own : ofVersions, contracts, isSame })
    }
    return contracts
  }

  /** A route that takes any method may answer each in its own way. */
  #follow(found: FoundRoute, form: PathForm): Contract[] {
    const { route } = found
    const follow = (method: string) => this.#followAs(method, found, form)
    if (route.method !== '*') {
      const only = follow(route.method)
      // `export const POST = () => notAllowed()`
      const isRefused =
        only.replies.length > 0 && !only.isUnfinished && only.replies.every(({ status }) => status === '405')
      return isRefused ? [] : [only]
    }
    const first = follow('GET')
    // A route that only answers 404 is none: `app.all('/admin/*', notFound)`. But one that reads a body answers other
    // methods, and one with branches may answer something else, unless it is a catch-all.
    const mayAnswer = !/\*|\.\.\./.test(route.path) && choosesIn(codeOf(route)?.code.body ?? [])
    const isMissing =
      !mayAnswer && first.replies.length > 0 && first.replies.every(({ status }) => status === '404')
    if (isMissing && first.bodyTypes.size === 0 && !first.isRefused && !first.isListed) return []
    // A handler that never checks the method means the one that fits: a GET has no body.
    if (!first.asksMethod) {
      if (needsBody(first) && !first.showsForm) return [follow('POST')]
      first.bodyTypes.clear()
      return first.showsForm ? [first, follow('POST')] : [first]
    }
    const others = ['POST', 'PUT', 'PATCH', 'DELETE', ...(first.listsHead ? ['HEAD'] : [])].map(follow)
    const named = others.filter(
      ({ method, methodsNamed, isRefused }) => methodsNamed.has(method) && !isRefused,
    )
    // `if (method === 'GET') … else …`: what else there is means the usual other one.
    const likely = [first, ...(named.length > 0 ? named : others.slice(0, 1))]
    const answered = likely.filter(isAnswered)
    // A form is read where one was sent: `if request.method == 'POST' and 'name' in request.POST`.
    if (answered.length > 1 && [...first.bodyTypes].every((type) => /form/.test(type)))
      first.bodyTypes.clear()
    if (answered.length > 0 || first.isRefused) return answered
    // `if (method !== 'POST') return refuse(405)`: for POST, the code may end without an explicit reply.
    if (refusesMethod(first)) return named.length > 0 ? named : [first]
    // Where nothing seems to be answered, most of it is said elsewhere; alike refusals say nothing of any method.
    return first.replies.length > 0 ? likely.filter((one) => !refusesMethod(one)) : [first]
  }

  #followAs(
    method: string,
    { route, guards, below, path: written }: FoundRoute,
    { path, types }: PathForm,
  ): Contract {
    const { tracer } = this
    const contract = new Contract(method)
    contract.isAnswering = true
    for (const [name, type] of Object.entries(types)) contract.path.get(name).schema = type
    contract.summary = summaryAbove(tracer.program, route)
    tracer.contract = contract
    tracer.thrown = []
    const isLate = this.#spent > this.most
    const { spent } = tracer
    // One that takes any method has to get as far as where it tells them apart.
    const late = route.method === '*' ? leastSteps : lateSteps
    tracer.limited(isLate ? late : this.#steps, () =>
      route.read({ tracer, contract, route, path, written, guards, below }),
    )
    this.#spent += tracer.spent - spent
    if (isLate && contract.isUnfinished) {
      // What was left out may answer, too.
      contract.isCut = true
      contract.gaps.add('response-schema-unknown')
      this.late = { first: this.late?.first ?? route, count: (this.late?.count ?? 0) + 1 }
    }
    return contract
  }

  /** Finds out who may call it, and what nobody can leave out, once it is sure that there is such an operation. */
  #complete(contract: Contract, path: string): void {
    this.tracer.contract = contract
    contract.findGuards?.()
    judge(contract)
    noteNeeded(this.tracer, contract, path)
  }
}

/** A comment that documents what follows it may stand above the line that adds a route. */
function summaryAbove(program: Program, { module, line }: FoundRoute['route']): string | undefined {
  const above = program.excerpt(module.path, Math.max(1, line - 30), line - 1)
  const comment = /\/\*\*(?:(?!\*\/)[\s\S])*\*\/\s*$/.exec(above)?.[0]
  return comment && firstSentence(docText(comment.trimEnd()))
}

/** What tells contracts apart at first sight. */
const told = (contracts: readonly Contract[]): string =>
  JSON.stringify(
    contracts.map(({ method, guards, gaps, replies, query, header, cookie, body }) => [
      method,
      guards,
      [...gaps],
      replies.map(({ status, mediaType, value }) => [status, mediaType, value?.is]),
      [query, header, cookie, body].map(({ members }) => [...members.keys()]),
    ]),
  )

const choosesIn = (body: readonly Statement[]): boolean =>
  body.some((one) => one.is === 'ways' || (one.is === 'block' && choosesIn(one.body)))

/** Whether the code takes something from a body that the address can't bring: `request.POST.get('next', request.GET.get('next'))`. */
function needsBody({ bodyTypes, body, query }: Contract): boolean {
  const members = [...body.members]
  // A form leaves out checkboxes that are not checked.
  const isElsewhere =
    query.members.size > 0 &&
    members.length > 0 &&
    !body.isPassedOn &&
    members.every(([name, { schema }]) => query.members.has(name) || schema?.type === 'boolean')
  return bodyTypes.size > 0 && !isElsewhere
}

const refusesMethod = ({ replies }: Contract) => replies.some(({ status }) => /^(?:405|501)$/.test(status))

/** Whether the code does more with a method than to refuse it. */
function isAnswered(contract: Contract): boolean {
  const { isHandedOn, isListed, isRefused, isToldMethod, replies, method, methodsNamed } = contract
  const says = (status: RegExp) => replies.some((reply) => status.test(reply.status))
  // A method with a handler of its own in a table is answered, even without an explicit reply.
  if (isListed && !says(/^(?!404|405|501)/)) return true
  if (isRefused || (isToldMethod && !methodsNamed.has(method)) || !says(/^(?!404|405|501)/)) return false
  // Code that compares the method with this one answers it; what stands before that answers all methods alike.
  if (says(/^[12d]/) || !says(/^4/) || isHandedOn || methodsNamed.has(method)) return true
  // A form that was sent leads to another page.
  return contract.bodyTypes.has(formType) && says(/^3/)
}
