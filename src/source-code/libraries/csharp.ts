import { named } from '../code'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { list, shaped, text, unknown, type Value } from '../program/values'
import { each, format, integer } from '../types/basics'
import { compared } from './java'

/** A set of a database context is a list of its things, which has more to offer than others. */
const entity = ({ self, tracer }: Call): Value => tracer.itemsOf(self ?? unknown)[0] ?? unknown

const small = (one: string) => one.toLowerCase()

export const csharpLibrary: Knowledge = {
  calls: {
    ...methodsOf(['list'], {
      ...each('Update Remove Entry', entity),
      GroupBy: ({ self = unknown }) => list([self], true),
    }),
    // Addresses are the same in large and small letters.
    ...methodsOf(['text'], {
      ...each(
        'StartsWith StartsWithSegments',
        compared((whole, part) => small(whole).startsWith(small(part))),
      ),
      EndsWith: compared((whole, part) => small(whole).endsWith(small(part))),
      Contains: compared((whole, part) => small(whole).includes(small(part))),
      Equals: compared((whole, part) => small(whole) === small(part)),
    }),
    ...each('int.Parse Convert.ToInt32', () => shaped(integer)),
    ...each('Guid.NewGuid', () => shaped(format('uuid'))),
    // `provider.GetServices<IEndpoint>()` has one of each type.
    'any.GetServices': ({ tracer, types: [typed] }) =>
      typed ? tracer.instance({ ...typed, type: named('IEnumerable', [typed.type]) }) : unknown,
    ...each('any.GetRequiredService any.GetService', (({ tracer, types: [typed] }) =>
      typed ? tracer.instance(typed) : unknown) as Native),
    'Task.FromResult': ({ args }) => args[0] ?? unknown,
    ...each('Enumerable.Range', () => list([shaped(integer)], true)),
    ...each('Array.Empty Enumerable.Empty', (({ types, tracer }) =>
      types[0] ? list([tracer.instance(types[0])], true) : unknown) as Native),
  },
  members: {
    ...each('string.Empty String.Empty', () => text('')),
    ...each('DateTime.Now DateTime.UtcNow DateTimeOffset.UtcNow', () => shaped(format('date-time'))),
  },
}
