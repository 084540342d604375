import type { JsonObject } from '../../../base/record'
import { named } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Located } from '../../program/values'
import { schemasOf } from '../../types/schemas'
import { fill } from '../documented-answers'

// Comments that a generator of documentation reads: `// @Success 200 {object} models.Order "the order"`.

const answer = /^\s*\/\/\s*@(?:Success|Failure)\s+(\d{3})\s+\{(\w+)\}\s*((?:\[\])?[\w./]+)(\S*)/

/** Fills what the code leaves open in its answers; what they hold beside a type, as `Page{data=Order}`, is not read. */
export function fillFromComments(tracer: Tracing, { code, scope: { module } }: Located<'function'>): void {
  const lines = tracer.program.excerpt(module.path, Math.max(1, code.line - 60), code.line - 1).split('\n')
  const schemas = schemasOf(tracer)
  for (const line of lines.slice(lines.findLastIndex((one) => !/^\s*\/\//.test(one)) + 1)) {
    const [, status, kind, said = '', more] = answer.exec(line) ?? []
    if (!status || more) continue
    const item: JsonObject = schemas.ofType({ type: named(said.replace('[]', '')), module })
    const isMany = kind === 'array' || said.startsWith('[]')
    for (const reply of tracer.contract.replies)
      if (reply.status === status && Object.keys(item).length > 0)
        fill(reply, schemas, isMany ? { type: 'array', items: item } : item)
  }
}
