/*
 * Describes what Mongoose's calls and members give when a program is traced. A schema is an
 * outside value that carries its `Kind`, and a model is one that carries its name, under which
 * `makeModel` registers the kind. Calls on a schema such as `add`, `set` or `plugin` change that
 * same `Kind` in place, so the registered model sees them as well. Calls on a model go through
 * `ask`, whose rows the steps then refine.
 */
import { type JsonObject, recordOf } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import { withFields } from '../program/shape'
import {
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, integer, string } from '../types/basics'
import { orNull } from '../types/combined'
import { ask, model, modelBehind, modelOf, models, ofDocument, steps } from './mongoose-queries'
import {
  columnOf,
  given,
  type Kind,
  kindIn,
  makeKind,
  noteApart,
  noteWriting,
  schema,
} from './mongoose-schemas'
import { keeping } from './script-stores'

// Mongoose: schemas say what documents hold, queries which of it they want, and a schema how that is written as JSON.

const makeModel: Native = ({ tracer, args: [name, of], types: [typed] }) => {
  const known = models(tracer)
  const said = plainTextOf(name) ?? ''
  const kind = kindIn(of)
  // `mongoose.model('User')` brings neither schema nor type, so it must not overwrite the entry
  // that an earlier call made. The value returned carries the name alone and finds that entry
  // later.
  if (kind || typed) known.set(said, { name: said, kind, typed })
  return outside(model, { data: said })
}

/** `Event.discriminator('Sale', new Schema({ price: Number }))`: documents beside those of `Event`, with more fields. */
const makeVariant: Native = ({ tracer, self, args: [name, of, options] }) => {
  const [above, own] = [modelBehind(tracer, self)?.kind, kindIn(of)]
  const said = plainTextOf(name)
  // The name is noted before the checks, so a variant that cannot be read still leaves a trace. If
  // `rowOf` finds no model of that name, it marks the row as incomplete.
  above?.variants.push(said ?? '')
  if (!above || !own || said === undefined) return unknown
  const value = plainTextOf(membersOf(options).get('value') ?? options) ?? said
  // The key comes last and so replaces a column of the same name. `Event` with `title` and a
  // `Sale` with `price` give `title`, `price` and `__t`, the constant `'Sale'`. The columns are
  // copied now: what is added to the schema of `Event` later does not reach the variant.
  const kind: Kind = {
    ...above,
    columns: new Map([...above.columns, ...own.columns, [above.variantKey, given({ const: value })]]),
    virtuals: new Map([...above.virtuals, ...own.virtuals]),
    methods: object([...above.methods.members, ...own.methods.members]),
    statics: object([...above.statics.members, ...own.statics.members]),
    variants: [],
  }
  models(tracer).set(said, { name: said, kind })
  return outside(model, { data: said })
}

const result = (fields: JsonObject): Native => {
  // Built once and shared by all calls of this native.
  const found = shaped({ type: 'object', properties: fields, required: Object.keys(fields) })
  return () => found
}
const changedSome = result({
  acknowledged: boolean,
  modifiedCount: integer,
  upsertedId: { type: ['string', 'null'] },
  upsertedCount: integer,
  matchedCount: integer,
})

/** What requests bring for a new document, also for fields that results leave out. */
const kept = (call: Call): JsonObject | undefined => {
  // Reads the columns directly and not through `documentOf`, which would drop the hidden ones: a
  // request may well send a field that no result shows.
  const kind = modelOf(call)?.kind
  // What tells the variants of a model apart, it writes itself.
  const sent = [...(kind?.columns ?? [])].filter(([, { schema }]) => !Object.hasOwn(schema, 'const'))
  return sent.length > 0 ? withFields({ type: 'object' }, sent) : undefined
}

const keeps = keeping(ask, kept)
const telling =
  (name: string, answer: Native): Native =>
  (call) => {
    // Called for what it notes; its answer is dropped, because `updateOne` gives counts and no
    // document.
    keeps[name]!(call)
    return answer(call)
  }
const finders =
  'find findOne findById findOneAndUpdate findByIdAndUpdate findOneAndDelete findByIdAndDelete findOneAndReplace findOneAndRemove findByIdAndRemove'

const alike: Record<string, string> = {
  findOneAndReplace: 'findOneAndUpdate',
  findOneAndRemove: 'findOneAndDelete',
  findByIdAndRemove: 'findByIdAndDelete',
}

/**
 * Where names meet, later entries win: the finders replace those of `keeps`, and the entries
 * written out after them, such as `create`, replace both.
 */
export const mongoose: Knowledge = {
  calls: {
    ...each(
      'mongoose.Schema mongoose.default.Schema @nestjs/mongoose.SchemaFactory.createForClass',
      makeKind,
    ),
    ...each('mongoose.model mongoose.default.model mongoose.connection.model', makeModel),
    [model]: keeps.create!,
    ...methodsOf([model], {
      ...keeps,
      ...Object.fromEntries(
        finders.split(' ').map((name): [string, Native] => {
          // Each finder has its own `keeping`, so that `ask` gets the method's real name, which
          // tells it where the options are and whether null is possible. `findByIdAndRemove` takes
          // the handler of `findByIdAndDelete`, but `ask` still hears `findByIdAndRemove`. A
          // finder added to the list needs a handler under its own name or an entry in `alike`.
          const find = keeping((call) => ask(call, name), kept)[alike[name] ?? name]!
          return [name, find]
        }),
      ),
      create: (call) =>
        call.args[0]?.is === 'list' ? list([keeps.create!(call) ?? unknown], true) : keeps.create!(call),
      ...each('updateOne updateMany replaceOne', telling('updateOne', changedSome)),
      ...each(
        'deleteOne deleteMany remove',
        telling('find', result({ acknowledged: boolean, deletedCount: integer })),
      ),
      discriminator: makeVariant,
      exists: () => shaped(orNull({ type: 'object', properties: { _id: string }, required: ['_id'] })),
      distinct: (call) => {
        const said = modelOf(call)?.kind?.columns.get(plainTextOf(call.args[0]) ?? '')?.schema
        // `distinct` gives single values, also from arrays: for `tags: [String]` the result is a
        // list of strings, not a list of lists.
        return list([said ? shaped(said.type === 'array' ? recordOf(said.items) : said) : unknown], true)
      },
    }),
    ...methodsOf([schema], {
      ...each('pre post index loadClass', ({ self }: Call) => self),
      // `schema.virtual('label').get(function () { … })`
      virtual: ({ self, args: [name, options] }) => {
        const [kind, said] = [kindIn(self), plainTextOf(name)]
        if (kind && said !== undefined) noteApart(kind, said, options)
        // The pair tells the `.get()` or `.set()` that follows which kind and which name its
        // function belongs to.
        return outside(`${schema}.virtual`, { data: [kind, said] })
      },
      plugin: ({ tracer, self, args: [plugin = unknown, options = unknown], module }) => {
        const one = oneOf(plugin)
        noteWriting(tracer, kindIn(self), plugin)
        // Running the plugin with the schema as its first argument lets the calls in its body,
        // such as `schema.add({ … })`, change this same kind.
        if (one.is === 'function') tracer.call(one, [self ?? unknown, options], module)
        return self
      },
      add: ({ self, args: [more] }) => {
        for (const [name, one] of membersOf(more)) kindIn(self)?.columns.set(name, columnOf(one))
        return self
      },
      set: ({ tracer, self, args }) => {
        if (plainTextOf(args[0]) === 'toJSON') noteWriting(tracer, kindIn(self), args[1])
        return self
      },
      method: ({ self, args: [name, does] }) => {
        // Takes both forms, `method('label', fn)` and `method({ label: fn })`.
        const all = does ? [[plainTextOf(name) ?? '', does] as const] : [...membersOf(name)]
        for (const [key, one] of all) kindIn(self)?.methods.members.set(key, one)
        return self
      },
      static: ({ self, args: [name, does] }) => {
        const all = does ? [[plainTextOf(name) ?? '', does] as const] : [...membersOf(name)]
        for (const [key, one] of all) kindIn(self)?.statics.members.set(key, one)
        return self
      },
    }),
    ...each(`${schema}.virtual.get ${schema}.virtual.set`, (({ self, args: [does] }) => {
      const one = oneOf(self)
      const [kind, name] = (one.is === 'outside' ? one.data : []) as [Kind | undefined, string | undefined]
      // The first function stays, so in `.get(read).set(write)` the setter does not replace the
      // getter.
      if (kind && name && does && !kind.virtuals.has(name)) kind.virtuals.set(name, does)
      return self
    }) as Native),
    ...methodsOf(['list', 'shaped'], steps),
  },
  members: {
    [`${schema}.methods`]: (self) => kindIn(self)?.methods,
    [`${schema}.statics`]: (self) => kindIn(self)?.statics,
    // The schema stands for its own `obj`, so that `new Schema(other.obj)` finds the kind and
    // takes over its columns.
    [`${schema}.obj`]: (self) => self,
    [`${model}.*`]: (self, tracer, name) => {
      const own = modelBehind(tracer, self)?.kind?.statics.members.get(name)
      // The model becomes `this` of its static function, so that `this.findOne()` in there is a
      // query of that model.
      return own?.is === 'function' ? { ...own, self } : undefined
    },
    // `mongoose.models.User ?? mongoose.model('User', schema)`
    ...each('mongoose.models.* mongoose.default.models.*', (_: Value, __: Tracing, name: string) =>
      outside(model, { data: name }),
    ),
    'shaped.*': ofDocument,
  },
}
