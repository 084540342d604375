import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { list, oneOf, outside, shaped, unknown, type Value } from '../program/values'
import { each, integer } from '../types/basics'
import { entityOfType, entityOfTypes, keeping } from './script-stores'

// Entities that are asked for by their own class, and queries that are put together step by step.

const query = 'typeorm.Query'

const build =
  (entityOf: (call: Call) => Value): Native =>
  (call) =>
    outside(query, { data: entityOf(call) })

/** What a query is about. */
const asked = ({ self }: Call): Value => {
  const one = oneOf(self)
  return one.is === 'outside' ? (one.data as Value) : unknown
}

const rows: Native = (call) => list([asked(call)], true)

export const typeorm: Knowledge = {
  calls: {
    // `User.findOne(id)`, `user.save()`
    ...methodsOf(['typeorm.BaseEntity'], {
      ...keeping(entityOfType),
      ...each('save reload remove softRemove recover', entityOfType),
      createQueryBuilder: build(entityOfType),
    }),
    'typeorm.Repository.createQueryBuilder': build(entityOfTypes),
    ...methodsOf([query], {
      ...each('getOne getOneOrFail', asked),
      getMany: rows,
      getManyAndCount: (call) => list([rows(call) ?? unknown, shaped(integer)]),
      getCount: () => shaped(integer),
      // These give rows with other fields.
      ...each('select distinctOn from getRawOne getRawMany execute stream', () =>
        outside(query, { data: unknown }),
      ),
      '*': ({ self }) => self,
    }),
  },
}
