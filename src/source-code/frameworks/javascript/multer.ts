/*
 * Finds the files that multer takes out of a form. `upload.single('photo')` and its like return a
 * value that carries only field names and whether each holds a list; once that value is called as
 * middleware, each name becomes a binary field of the multipart body.
 */
import { type Knowledge, methodsOf, type Native } from '../../program/natives'
import { membersOf, outside, plainTextOf } from '../../program/values'
import { binary } from '../../types/basics'

// `app.post('/cars', upload.single('photo'), addCar)`: middleware that takes the files out of a form.

interface Taken {
  names: string[]
  isList: boolean
}

const taker =
  (isList: boolean): Native =>
  ({ args: [first] }) => {
    // `fields([{ name: 'photo' }])` keeps its names inside objects, while `single` and `array`
    // give one directly. Names that can't be read are dropped.
    const parts = first?.is === 'list' ? first.items.map((one) => membersOf(one).get('name')) : [first]
    const names = parts.flatMap((one) => plainTextOf(one) ?? [])
    return outside('multer.taker', { data: { names, isList } satisfies Taken })
  }

export const multer: Knowledge['calls'] = {
  ...methodsOf(['multer()', 'multer.default()', '@koa/multer()', '@koa/multer.default()', 'koa-multer()'], {
    single: taker(false),
    array: taker(true),
    fields: taker(true),
  }),
  'multer.taker': ({ data, tracer: { contract } }) => {
    const { names, isList } = data as Taken
    const body = contract.bodyAs('multipart/form-data')
    for (const name of names) body.get(name).schema = isList ? { type: 'array', items: binary } : binary
    return undefined
  },
}
