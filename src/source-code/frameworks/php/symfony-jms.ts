import { methodsOf, type Native } from '../../program/natives'
import { isTrue, itemsOf, outside, plainTextOf, type Value } from '../../program/values'
import { each } from '../../types/basics'
import type { Context } from './symfony-serializer'

// JMS is told by an object of its own how to write something: `SerializationContext::create()->setGroups(['list'])`.

const context = 'jms.Context'

interface Said {
  /** Undefined once something can't be read. */
  of?: Context | undefined
}

const made: Native = () => outside(context, { data: { of: { groups: [], isOfJms: true } } satisfies Said })

/** Changes what was said so far. */
const saying =
  (change: (before: Context, value: Value | undefined) => Context | undefined): Native =>
  ({ self, args }) => {
    const said = (self?.is === 'outside' ? self.data : {}) as Said
    said.of &&= change(said.of, args[0])
    return self
  }

export const jmsCalls: Record<string, Native> = {
  ...each('SerializationContext SerializationContext.create', made),
  ...methodsOf([context], {
    setGroups: saying((before, value) => {
      const groups = [plainTextOf(value) ?? itemsOf(value).map(plainTextOf)].flat()
      const isRead = groups.length > 0 && !groups.includes(undefined)
      return isRead ? { ...before, groups: groups.map(String) } : undefined
    }),
    setSerializeNull: saying((before, value) => ({ ...before, skipsNull: !isTrue(value) })),
    // Versions leave fields out.
    setVersion: saying(() => undefined),
    ...each('enableMaxDepthChecks setAttribute', (({ self }) => self) as Native),
  }),
}

/** Undefined where this is none. */
export const jmsContextIn = (value: Value | undefined): Said | undefined =>
  value?.is === 'outside' && value.path === context ? (value.data as Said) : undefined
