/*
 * Reads the Python source of a serializer's or form's `__init__` and `get_fields` and applies what
 * it does to the fields to the JSON schema built from the class. `asMade` works on text: loops are
 * written out first, then patterns find what is taken out, renamed, hidden or made required.
 * `addedWhileMade` walks the parsed statements instead and hands back unevaluated expressions,
 * which the caller turns into schemas. `chosenIn` deals with a single call whose `fields` argument
 * narrows the schema. Indentation stands in for control flow throughout, so any step that rewrites
 * source has to keep it meaningful.
 */
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Expression, Statement } from '../../code'
import type { Call, Tracing } from '../../program/natives'
import { isTrue, itemsOf, type Located, membersOf, plainTextOf } from '../../program/values'
import { givenIn, withGiven } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { sourceOf } from '../handler-code'
import { methodNamed } from '../marks'
import { settingsOf } from './django-settings'

// Serializers may take fields out while they are made: `self.fields.pop('secret')`.

/** `self.fields.pop('secret')`, `del self.fields['secret']`, and how far within the method that stands */
const takesOut =
  /^([ \t]*)(?:(?:self\.)?fields\.pop\(\s*['"](\w+)['"]|del (?:self\.)?fields\[['"](\w+)['"]\])/gm

/** `self.fields['note'].required = False` */
const changesNeed = /\bfields\[['"](\w+)['"]\]\.required\s*=\s*(True|False)/g

/** `fields['key'].write_only = True` */
const hides = /^([ \t]*)(?:self\.)?fields\[['"](\w+)['"]\]\.(read|write)_only\s*=\s*True/gm

/**
 * Captures the loop's indentation, its variable, what it runs over (a plain name or a bracketed
 * literal) and the body, which is each following line indented deeper than the `for`.
 */
const loop = /^([ \t]*)for (\w+) in (\w+|[([][^)\]]*[)\]]):\n((?:\1[ \t]+\S.*(?:\n|$))+)/gm

/** `for name in NEEDED: fields[name].required = True`, written out for each. */
const unrolled = (tracer: Tracing, { module }: Located<'type'>, source: string): string =>
  source.replace(loop, (whole, start: string, variable: string, over: string, body: string) => {
    // A name is evaluated in the module's scope; of a literal such as `('a', 'b')` the quoted
    // words are taken straight from the text.
    const all = /^\w/.test(over)
      ? itemsOf(tracer.evaluate({ is: 'name', name: over }, module.scope)).map(plainTextOf)
      : [...over.matchAll(/['"](\w+)['"]/g)].map(([, name]) => name)
    // One name that can't be read leaves the loop as written, as a partly unrolled one would pass
    // for complete.
    if (all.includes(undefined)) return whole
    // The body moves to the indentation of the `for`, because `asMade` judges by depth whether a
    // line runs for everybody. With a loop at 8 blanks, `del self.fields[name]` at 12 becomes `del
    // self.fields['a']` at 8 and counts as certain; left at 12 it would count as conditional.
    const lines = body.replace(/^[ \t]+/, start).replaceAll(/\n[ \t]+(?=\S)/g, `\n${start}`)
    return all.map((name) => lines.replaceAll(`[${variable}]`, `['${name}']`)).join('')
  })

/** `COERCE_DECIMAL_TO_STRING = False`: prices are numbers. */
function withNumbers(tracer: Tracing, schema: JsonObject): JsonObject {
  const said = membersOf(settingsOf(tracer)).get('COERCE_DECIMAL_TO_STRING')
  // A setting that is absent or true changes nothing, so decimals stay as the schema has them.
  if (!said || isTrue(said)) return schema
  const changed = Object.entries(recordOf(schema.properties)).map(([name, one]) => {
    const { format, type, ...rest } = recordOf(one)
    if (format !== 'decimal') return [name, one]
    // The format goes along with the old type: `{type: 'string', format: 'decimal'}` becomes
    // `{type: 'number'}`, and a list of types becomes number or null.
    return [name, { ...rest, type: Array.isArray(type) ? ['number', 'null'] : 'number' }]
  })
  return { ...schema, properties: Object.fromEntries(changed) }
}

/** A method, and the one above it that it calls: `super().__init__(*args, **kwargs)`. */
function sourcesOf(
  tracer: Tracing,
  type: Pick<Located<'type'>, 'code' | 'module'>,
  name: string,
  depth = 0,
): string[] {
  const method = methodNamed(tracer, type, name)
  const source = method ? sourceOf(tracer, method) : ''
  // Without a `super(` call the classes above have no say, so the search ends here. The depth
  // limit ends it for bases that lead round in a circle.
  if (!method || depth > 8 || !/\bsuper\(/.test(source)) return method ? [source] : []
  const isOwn = type.code.methods.includes(method.code)
  const above = type.code.bases.flatMap((base) => {
    const of = tracer.meanings.of({ type: base, module: type.module })
    return of.is === 'defined' && of.code !== type.code ? sourcesOf(tracer, of, name, depth + 1) : []
  })
  // An inherited method is left out at this level, since the walk through the bases comes to it in
  // the class that holds it; adding it here too would list it twice.
  return isOwn ? [source, ...above] : above
}

/**
 * The value is still an expression, to be evaluated in the module of the class.
 */
interface AddedField {
  name: string
  value: Expression
  /** Only some get it: `if user.is_staff: …` */
  isForSome: boolean
}

/** `self.fields['total'] = SerializerMethodField()` */
export function addedWhileMade(tracer: Tracing, type: Located<'type'>): AddedField[] {
  const added = (body: readonly Statement[], isForSome = false): AddedField[] =>
    body.flatMap((one) => {
      // Whatever stands in a branch is for some only, however deep it is nested; a plain block
      // passes on what held outside it.
      if (one.is === 'ways') return one.ways.flatMap((way) => added(way.body, true))
      if (one.is === 'block') return added(one.body, isForSome)
      if (one.is !== 'set' || one.to.is !== 'item' || one.to.at.is !== 'text') return []
      const { of } = one.to
      const isField = (of.is === 'member' || of.is === 'name') && of.name === 'fields'
      // `fields['from'] = fields.pop('from_')` only has another name.
      const isOld = one.value.is === 'call' && one.value.to.is === 'member' && one.value.to.name === 'pop'
      return isField && !isOld ? [{ name: one.to.at.value, value: one.value, isForSome }] : []
    })
  return ['__init__', 'get_fields'].flatMap((name) => added(methodNamed(tracer, type, name)?.code.body ?? []))
}

/** `self.fields['from'] = self.fields.pop('from_')`, as that is no name in Python */
const renames = /\bfields\[['"](\w+)['"]\]\s*=\s*self\.fields\.pop\(\s*['"](\w+)['"]/g

/** The fields that are left, and those that may be missing, since only some requests have them taken out. */
export function asMade(tracer: Tracing, type: Located<'type'>, whole: JsonObject): JsonObject {
  let schema = withNumbers(tracer, whole)
  // `out` is gone for everybody, `perhaps` stays a property but is no longer required, and `asked`
  // holds the last `required = …` seen for a field.
  const [out, perhaps, asked] = [new Set<string>(), new Set<string>(), new Map<string, boolean>()]
  const sources = ['__init__', 'get_fields'].flatMap((name) => sourcesOf(tracer, type, name))
  for (const source of sources.map((one) => unrolled(tracer, type, one))) {
    const outer = /^([ \t]*)\S.*\n/.exec(source)?.[1]?.length ?? 0
    // The first indented line after the start sets the depth of the method's body. With a body at
    // 8 blanks, a `pop` at 8 is certain and one at 12, under an `if`, is only possible.
    const inner = /\n([ \t]+)\S/.exec(source)?.[1]?.length ?? outer
    for (const [, depth = '', popped, deleted] of source.matchAll(takesOut))
      (depth.length <= inner ? out : perhaps).add((popped ?? deleted)!)
    // A `pop` whose result is assigned doesn't begin its line, so `takesOut` passes it over and
    // the field is renamed here rather than lost.
    for (const [, name, before] of source.matchAll(renames)) schema = renamed(schema, before!, name!)
    for (const [, field, isNeeded] of source.matchAll(changesNeed)) asked.set(field!, isNeeded === 'True')
    for (const [, depth = '', name = '', way] of source.matchAll(hides)) {
      const known = recordOf(schema.properties)
      // Only a field that the schema knows, hidden at the depth of the body itself, is marked;
      // under a condition it stays as it was.
      if (depth.length > inner || !Object.hasOwn(known, name)) continue
      const one = { ...recordOf(known[name]), [`${way}Only`]: true }
      schema = { ...schema, properties: { ...known, [name]: one } }
    }
  }
  if (out.size + perhaps.size + asked.size === 0) return schema
  const left = Object.entries(recordOf(schema.properties)).filter(([name]) => !out.has(name))
  const required = listOf(schema.required).filter((name) => !out.has(`${name}`) && !perhaps.has(`${name}`))
  const added = left.flatMap(([name]) => (asked.get(name) && !required.includes(name) ? [name] : []))
  // What the code asks for outweighs what the schema said. If `a` and `b` are required, `a` is
  // listed as given, and the code sets `a` to True and `b` to False, then `b` alone ends up in the
  // list.
  const given = required.map(String).filter((name) => !(asked.get(name) ?? !givenIn(schema).includes(name)))
  return {
    ...schema,
    ...withGiven(given),
    properties: Object.fromEntries(left),
    required: [...required, ...added],
  }
}

/**
 * The name stands in three places, the properties, the required ones and the given ones, and has
 * to change in all of them to keep the schema consistent. The order of the properties stays.
 */
function renamed(schema: JsonObject, before: string, name: string): JsonObject {
  const called = (one: unknown) => (one === before ? name : String(one))
  const properties = Object.entries(recordOf(schema.properties)).map(([one, said]) => [called(one), said])
  return {
    ...schema,
    ...withGiven(givenIn(schema).map(called)),
    properties: Object.fromEntries(properties),
    required: listOf(schema.required).map(called),
  }
}

/**
 * Arguments that say nothing about a choice of fields; any other name counts as the serializer's
 * own.
 */
const usual =
  /^(?:instance|data|many|partial|context|read_only|write_only|required|allow_null|default|source|help_text|label|validators|error_messages|style|initial|max_length|min_length|allow_empty|queryset|files|prefix)$/

/** `CarSerializer(car, fields=['id', 'name'])`, where a serializer takes more than those of the framework do. */
export function chosenIn({ tracer, self, named }: Call, schema: JsonObject): JsonObject {
  const own = [...named.keys()].filter((name) => !usual.test(name))
  const maker = own.length > 0 && self?.is === 'type' ? methodNamed(tracer, self, '__init__') : undefined
  // The argument matters only if the `__init__` that takes it speaks of `fields` at all.
  if (!maker || !/\bfields\b/.test(sourceOf(tracer, maker))) return schema
  const whole = schemasOf(tracer).resolved(schema)
  const names = itemsOf(named.get('fields')).map(plainTextOf)
  // `fields=['id', 'name']` alone can be followed. With a second argument of its own, no names, or
  // one that can't be read, all properties stay and the schema is marked as incomplete.
  if (own.length > 1 || names.length === 0 || names.includes(undefined))
    return { ...whole, 'x-discovery-incomplete': ['properties'] }
  const isLeft = (name: unknown) => names.includes(`${name}`)
  return {
    ...whole,
    properties: Object.fromEntries(
      Object.entries(recordOf(whole.properties)).filter(([name]) => isLeft(name)),
    ),
    required: listOf(whole.required).filter(isLeft),
  }
}
