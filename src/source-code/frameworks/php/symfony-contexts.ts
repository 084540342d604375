import { methodsOf, type Native } from '../../program/natives'
import {
  hasHole,
  isTrue,
  itemsOf,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'

// Programs tell a serializer which fields of something are shown.

/** What a program says of one answer, or of a body: `['groups' => ['order:read']]`. */
export interface Context {
  /** None stands for all. */
  groups: readonly string[]
  /** Only these properties, or all but these. */
  attributes?: readonly string[] | undefined
  without?: readonly string[] | undefined
  /** What is null isn't written. */
  skipsNull?: boolean | undefined
  /** What a request brings goes in by setters. */
  isSent?: boolean
  /** `json_encode()` writes what is public, and knows nothing of a serializer's marks. */
  isEncoded?: boolean
  /** JMS writes all fields, and nothing that is null. */
  isOfJms?: boolean
  /** API Platform shows other entities by their addresses, unless something of them is in the same group. */
  hasAddresses?: boolean
}

/** One text, or a list of them; undefined where some can't be read. */
function textsIn(value: Value | undefined): string[] | undefined {
  const texts = [plainTextOf(value) ?? itemsOf(value).map(plainTextOf)].flat()
  return texts.length > 0 && !texts.includes(undefined) ? texts.map(String) : undefined
}

/** JMS is told by an object of its own: `SerializationContext::create()->setGroups(['list'])`. */
const jmsContext = 'jms.Context'

interface Said {
  /** Undefined once something can't be read. */
  of?: Context | undefined
}

const made: Native = () => outside(jmsContext, { data: { of: { groups: [], isOfJms: true } } satisfies Said })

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
  ...methodsOf([jmsContext], {
    setGroups: saying((before, value) => {
      const groups = textsIn(value)
      return groups && { ...before, groups }
    }),
    setSerializeNull: saying((before, value) => ({ ...before, skipsNull: !isTrue(value) })),
    // Versions leave fields out.
    setVersion: saying(() => undefined),
    ...each('enableMaxDepthChecks setAttribute', (({ self }) => self) as Native),
  }),
}

/** Undefined where that can't be read. */
export function contextIn(value: Value | undefined): Context | undefined {
  const one = oneOf(value)
  if (one.is === 'outside' && one.path === jmsContext) return (one.data as Said).of
  const isNone = !value || (one.is === 'list' && one.items.length === 0)
  if (!isNone && (one.is !== 'object' || one.open || [...one.members.keys()].some(hasHole))) return undefined
  const said = membersOf(value)
  let isTold = true
  const textsOf = (name: string): string[] | undefined => {
    const found = said.get(name)
    if (!found) return undefined
    const texts = textsIn(found)
    isTold &&= texts !== undefined
    return texts
  }
  const context: Context = {
    groups: textsOf('groups') ?? [],
    attributes: textsOf('attributes'),
    without: textsOf('ignored_attributes'),
    skipsNull: said.has('skip_null_values') ? isTrue(said.get('skip_null_values')) : undefined,
  }
  return isTold ? context : undefined
}
