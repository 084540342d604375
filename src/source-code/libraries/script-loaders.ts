/*
 * Follows loaders that fill an app from folders given by name. Each step of the chain returns a
 * new value with the folder and the names so far. Nothing is loaded until `into`, which goes
 * through the names in the order given, so that later files can use what earlier ones put on the
 * app.
 */
import { within } from '../program/links/paths'
import type { Call, Knowledge, Native } from '../program/natives'
import { membersOf, object, oneOf, outside, plainTextOf, unknown, type Value } from '../program/values'
import { each } from '../types/basics'

// `consign({ cwd: 'app' }).include('models').then('routes').into(app)`: each file is called with the app, which then has
// what the file gives, as `app.models.pets`.

interface Loading {
  folder: string
  names: string[]
}

const path = 'consign.Loading'

const loadingOf = (value: Value | undefined): Loading => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === path ? (one.data as Loading) : { folder: '', names: [] }
}

const begin: Native = ({ args }) => {
  const [first, options] = args
  // `load('models', { cwd })` has a name first and its options second; `consign({ cwd })` begins
  // with the options.
  const name = plainTextOf(first)
  const folder = plainTextOf(membersOf(name === undefined ? first : options).get('cwd')) ?? ''
  const data: Loading = {
    folder: folder.replace(/^[./]+|\/+$/g, ''),
    names: name === undefined ? [] : [name],
  }
  return outside(path, { data })
}

const more: Native = ({ self, args }) => {
  const { folder, names } = loadingOf(self)
  const next = args.flatMap((one) => plainTextOf(one) ?? [])
  return outside(path, { data: { folder, names: [...names, ...next] } satisfies Loading })
}

/** `big-pets` is asked for as `bigPets`. */
const asName = (part: string) => part.replace(/[-.](\w)/g, (_, letter: string) => letter.toUpperCase())

const loadAll: Native = ({ tracer, self, args, module }) => {
  const { folder, names } = loadingOf(self)
  for (const name of names) {
    const start = within(folder, name.replace(/^[./]+|\/+$/g, ''))
    for (const file of tracer.program.paths) {
      // `models` takes the files below `models/` and also a file `models.js`. Endings are left out
      // on both sides, so `db.js` finds `db.ts`.
      if (!file.startsWith(`${start}/`) && withoutEnd(file) !== withoutEnd(start)) continue
      const other = tracer.program.module(file)
      const given = other && tracer.names.exported(other, 'default', 'value')
      if (!given) continue
      const value = oneOf(given).is === 'function' ? tracer.call(given, args, module) : given
      // With the folder `app`, `app/models/big-pets.js` becomes `models/big-pets`, which is kept
      // as `models.bigPets`.
      const place = withoutEnd(folder ? file.slice(folder.length + 1) : file)
      keep({ tracer, module }, args[0] ?? unknown, place.split('/').map(asName), value)
    }
  }
  return self
}

const withoutEnd = (file: string) => file.replace(/\.\w+$/, '')

function keep(
  call: Pick<Call, 'tracer' | 'module'>,
  owner: Value,
  [first = '', ...rest]: readonly string[],
  value: Value,
): void {
  // An object that is already there is filled further, so `models.pets` and `models.users` share
  // one `models`; anything else on the way is replaced by an empty object.
  const known = rest.length > 0 ? oneOf(call.tracer.member(owner, first, call.module)) : value
  const inner = rest.length > 0 && known.is !== 'object' ? object([]) : known
  if (owner.is === 'object') owner.members.set(first, inner)
  else call.tracer.put(owner, first, inner)
  if (rest.length > 0) keep(call, inner, rest, value)
}

export const loaderLibrary: Knowledge = {
  calls: {
    ...each('consign express-load', begin),
    ...each(`${path}.include ${path}.then`, more),
    [`${path}.into`]: loadAll,
  },
}
