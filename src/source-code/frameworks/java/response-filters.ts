/*
 * Finds conditional `setStatus` calls in the `filter` methods of JAX-RS response filters and
 * applies them to the replies of a contract. `changing` gathers the changes of the program, with
 * changesIn walking the statements and readTest turning each condition around a call into a method
 * or a status. changeStatuses then picks the filters that go together with a route and rewrites
 * its replies in place. A change whose conditions can't all be read is dropped, not guessed.
 */
import type { Expression, Statement, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Module } from '../../program/values'
import { isTestFile } from '../../test-files'
import type { Reading } from '../routes'
import { statusOf } from '../status'
import { isMeant } from './filter-outcomes'
import { goTogether } from './modules'

// What filters of JAX-RS make of the statuses that resources answer with.

/** `from` is how those begin that it changes. */
interface Change {
  /**
   * Missing where no test names a method; the change then holds for whichever method the route
   * has.
   */
  method?: string
  from?: string
  to: string
}

const changing = once((tracer: Tracing): { type: TypeCode; module: Module; changes: Change[] }[] =>
  tracer.program.building('java', 'ContainerResponseFilter').flatMap((module) =>
    isTestFile(module.path)
      ? []
      : [...module.types.values()].flatMap(({ code: type }) => {
          const body = type.methods.find(({ name }) => name === 'filter')?.body ?? []
          const changes = changesIn(tracer, module, body, [])
          return changes.length > 0 ? [{ type, module, changes }] : []
        }),
  ),
)

/**
 * Takes nested `&&` apart, so that each condition is read by itself. An `||` stays whole, and
 * readTest gives undefined for it, which drops the change.
 */
const partsOf = (test: Expression): readonly Expression[] =>
  test.is === 'choice' && test.holds === 'all' ? test.of.flatMap(partsOf) : [test]

function changesIn(
  tracer: Tracing,
  module: Module,
  body: readonly Statement[],
  tests: readonly Expression[],
): Change[] {
  const found: Change[] = []
  for (const one of body) {
    const [way] = one.is === 'ways' ? one.ways : []
    // The conditions of outer branches are passed down, so a call two levels deep is bound to both
    // tests.
    if (way?.when) found.push(...changesIn(tracer, module, way.body, [...tests, ...partsOf(way.when)]))
    const call = one.is === 'do' && one.value.is === 'call' ? one.value : undefined
    if (call?.to.is === 'member' && call.to.name === 'setStatus' && call.args[0]) {
      const to = statusOf(tracer.evaluate(call.args[0].value, module.scope))
      const read = tests.map((test) => readTest(tracer, module, test))
      const change: Partial<Change> = Object.assign({}, ...read)
      // A call without a known earlier status is left out, as is one with even a single test that
      // couldn't be read.
      if (to && change.from && !read.includes(undefined)) found.push({ ...change, to })
    }
    // What follows isn't done for all.
    if (JSON.stringify(one).includes('"is":"return"')) break
  }
  return found
}

/** `"POST".equals(request.getMethod())`, `response.getStatus() == 200`; undefined for what asks for anything else */
function readTest(tracer: Tracing, module: Module, test: Expression): Partial<Change> | undefined {
  if (test.is !== 'same' && test.is !== 'call') return undefined
  const said = JSON.stringify(test)
  // A check against null limits nothing worth noting and gives an empty result, which doesn't
  // spoil the other tests; other inequalities can't be expressed as a Change.
  if (test.is === 'same' && test.not) return said.includes('"value":null') ? {} : undefined
  const [, method] = said.includes('"getMethod"') ? (/"(GET|POST|PUT|PATCH|DELETE)"/i.exec(said) ?? []) : []
  if (method) return { method: method.toUpperCase() }
  // A first digit is enough, since replies are compared by how they begin: `2` takes in 200, 201
  // and 204.
  if (said.includes('"SUCCESSFUL"')) return { from: '2' }
  const sides = test.is === 'same' && said.includes('"getStatus"') ? [test.left, test.right] : []
  // The status may stand on either side of the comparison; the side that yields none is passed
  // over.
  const from = sides.map((side) => statusOf(tracer.evaluate(side, module.scope))).find(Boolean)
  return from === undefined ? undefined : { from }
}

/** `if ("POST".equals(request.getMethod()) && response.getStatus() == 200) response.setStatus(201)` */
export function changeStatuses({ tracer, contract, route }: Reading): void {
  for (const { type, module, changes } of changing(tracer)) {
    if (!goTogether(tracer.program, module.path, route.module.path) || !isMeant(tracer, type, module))
      continue
    // Changes apply in the order of the code, each to what the one before left: 200 made 201 by
    // the first is still met by a second one from `2`.
    for (const { method = contract.method, from = '', to } of changes)
      for (const reply of method === contract.method ? contract.replies : [])
        if (reply.status.startsWith(from)) Object.assign(reply, { status: to, isUsual: false })
  }
}
