/*
 * Turns the `OA\` marks above PHP handlers and classes into JSON schemas, and notes them in a
 * route's contract. `notePhpDocumented` picks the marks that belong to a handler, breaks each into
 * a `Said`, and lets a `Writer` build schemas from the expressions inside. Where such an
 * expression refers to a schema by name, the `Writer` looks it up in `described`, or falls back to
 * the class of that name. References made on the way are kept in `written`, which each `Writer` of
 * the same tracer shares.
 */
import type { JsonObject } from '../../../base/record'
import type { Argument, Expression, Mark } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, type Module, oneOf, plainTextOf, type Value } from '../../program/values'
import { orNull } from '../../types/combined'
import { holdsUnknown } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { type DocumentedAnswer, noteDocumented } from '../documented-answers'
import { classOf } from '../marks'
import type { Reading } from '../routes'

// Many programs say above their handlers what they answer: `#[OA\Response(response: 200, content: …)]`, or the same in
// comments.

/** What people write for the types of a schema. */
const spoken: Record<string, string> = { int: 'integer', float: 'number', double: 'number', bool: 'boolean' }

/**
 * `OA\JsonContent` gives `JsonContent`; a name without a backslash stays whole.
 */
const shortOf = (name: string) => name.split('\\').at(-1)!

interface Said {
  name: string
  named: ReadonlyMap<string, Expression>
  /** What stands in it without a name, as comments have it. */
  parts: readonly Expression[]
}

/**
 * Splits arguments by whether they have a name. If a name comes twice, the later value wins, as
 * the map is filled in order.
 */
const saidBy = (name: string, args: readonly Argument[]): Said => ({
  name: shortOf(name),
  named: new Map(args.flatMap((one) => (one.name ? [[one.name, one.value] as const] : []))),
  parts: args.flatMap((one) => (one.name ? [] : [one.value])),
})

/** `new OA\JsonContent(…)`, `@OA\JsonContent(…)` */
const madeIn = (one: Expression | undefined): Said | undefined =>
  one?.is === 'call' && one.to.is === 'name' ? saidBy(one.to.name, one.args) : undefined

/**
 * Lets callers treat one value and a list of them alike; nothing gives an empty list.
 */
const itemsIn = (one: Expression | undefined): readonly Expression[] =>
  one?.is === 'list' ? one.items : one ? [one] : []

/** Schemas of which the program says the names itself. */
const written = once((): Map<string, JsonObject> => new Map())

interface Described {
  type: Located<'type'>
  /** What is said of it above the class; nothing where its fields say all. */
  about?: Said
}

/** `@OA\Schema(schema="Order", …)`: one class may describe several, under names of their own. */
const described = once(({ program }: Tracing): Map<string, Described> => {
  // Keyed by the name of the schema, so of two marks that claim the same name the one found last
  // stays.
  const found = new Map<string, Described>()
  for (const path of program.paths) {
    // Looks for the text first, so that a module is only asked for where a schema may be
    // described.
    if (!path.endsWith('.php') || !program.excerpt(path, 1, Number.POSITIVE_INFINITY).includes('OA\\Schema'))
      continue
    for (const type of program.module(path)?.types.values() ?? [])
      for (const { name, args } of type.code.marks) {
        if (name !== 'OA\\Schema') continue
        const said = saidBy(name, args)
        const called = said.named.get('schema')
        const isWritten = ['properties', 'allOf', 'items', 'enum'].some((one) => said.named.has(one))
        found.set(called?.is === 'text' ? called.value : type.code.name, {
          type,
          ...((isWritten || said.parts.length > 0) && { about: said }),
        })
      }
  }
  return found
})

/**
 * Bound to one module, because names in a mark mean what they mean where the mark stands. Marks of
 * a class elsewhere need a `Writer` of their own.
 */
class Writer {
  constructor(
    private readonly tracer: Tracing,
    private readonly module: Module,
  ) {}

  #value(one: Expression | undefined): Value | undefined {
    return one && oneOf(this.tracer.evaluate(one, this.module.scope))
  }

  /**
   * Constants become text too: `200` gives `'200'` and `true` gives `'true'`, which is what the
   * checks of status and `nullable` compare with.
   */
  text(one: Expression | undefined): string | undefined {
    const value = this.#value(one)
    return value?.is === 'constant' ? String(value.value) : plainTextOf(value)
  }

  /**
   * Of a list only the first item counts. An empty schema, `{}`, stands for whatever can't be
   * read, so callers get a schema in any case.
   */
  schemaOf(one: Expression | undefined): JsonObject {
    if (one?.is === 'list') return this.schemaOf(one.items[0])
    // `'id' => ['type' => 'integer']`
    if (one?.is === 'object')
      return this.#written(
        new Map(
          one.entries.flatMap(({ key, value }) => (key?.is === 'text' ? [[key.value, value] as const] : [])),
        ),
        [],
      )
    const said = madeIn(one)
    if (!said) return {}
    const { name, named, parts } = said
    if (name === 'MediaType')
      return this.schemaOf(named.get('schema') ?? parts.find((part) => madeIn(part)?.name === 'Schema'))
    // Groups show only a part of it.
    if (name === 'Model') return named.has('groups') ? {} : this.#named(named.get('type') ?? parts[0])
    return this.#written(named, parts)
  }

  /**
   * A `ref` wins over everything beside it, and then a nested `Model`; only without both is the
   * schema put together from its parts.
   */
  #written(named: ReadonlyMap<string, Expression>, parts: readonly Expression[]): JsonObject {
    const ref = named.get('ref')
    if (ref) return this.#named(ref)
    const inner = (wanted: string) => parts.filter((part) => madeIn(part)?.name === wanted)
    const model = inner('Model')[0]
    if (model) return this.schemaOf(model)
    const all = ['allOf', 'anyOf', 'oneOf'].flatMap((how) => {
      const of = itemsIn(named.get(how)).map((part) => this.schemaOf(part))
      return of.length > 0 ? [[how, of] as const] : []
    })
    const items = named.get('items') ?? inner('Items')[0]
    const more = named.get('additionalProperties') ?? inner('AdditionalProperties')[0]
    // Properties may be given by name and as nested marks at once. For the same property the
    // nested one wins, as it comes later.
    const properties = [...this.#properties(named.get('properties')), ...this.#listed(inner('Property'))]
    const required = itemsIn(named.get('required')).flatMap((part) => this.text(part) ?? [])
    const choices = itemsIn(named.get('enum')).flatMap((part) => this.text(part) ?? [])
    const told = this.text(named.get('type'))
    // `type: 'int'` gives `integer`, and an unlisted word stays as it is. Without a type,
    // properties make it an `object`, and otherwise `items` make it an `array`.
    const type =
      (told && (spoken[told] ?? told)) ?? (properties.length > 0 ? 'object' : items ? 'array' : undefined)
    const format = this.text(named.get('format'))
    // Choices were read as text, so those of an integer are turned back: `'1'` becomes `1`.
    // `required` is left out where no properties are known.
    const schema: JsonObject = {
      ...(type && { type }),
      ...(format && { format }),
      ...(choices.length > 0 &&
        type !== 'array' && { enum: type === 'integer' ? choices.map(Number) : choices }),
      ...(items && { items: this.schemaOf(items) }),
      ...(properties.length > 0 && { properties: Object.fromEntries(properties) }),
      ...(required.length > 0 && properties.length > 0 && { required }),
      ...(more && { additionalProperties: this.schemaOf(more) }),
      ...Object.fromEntries(all),
    }
    return this.text(named.get('nullable')) === 'true' ? orNull(schema) : schema
  }

  /**
   * Takes `['id' => …]` by its keys; entries without a text key have to name themselves, as
   * `Property` marks do.
   */
  #properties(one: Expression | undefined): [string, JsonObject][] {
    if (one?.is !== 'object') return this.#listed(itemsIn(one))
    return one.entries.flatMap(({ key, value }): [string, JsonObject][] =>
      key?.is === 'text' ? [[key.value, this.schemaOf(value)]] : this.#listed([value]),
    )
  }

  /**
   * The name is either the argument `property` or the first unnamed text. Whatever has neither is
   * dropped.
   */
  #listed(all: readonly Expression[]): [string, JsonObject][] {
    return all.flatMap((one): [string, JsonObject][] => {
      const said = madeIn(one)
      const name = this.text(said?.named.get('property') ?? said?.parts.find(({ is }) => is === 'text'))
      return name ? [[name, this.schemaOf(one)]] : []
    })
  }

  /** `ref: '#/components/schemas/Order'`, `ref: Order::class` */
  #named(one: Expression | undefined): JsonObject {
    const made = madeIn(one)
    if (made) return this.schemaOf(one)
    const said = this.text(one)
    const value = this.#value(one)
    const own = classOf(this.tracer, value)
    // `#/components/schemas/Order` gives `Order`. A reference to a response isn't one to a schema,
    // so it gives no name and ends as `{}`.
    const name =
      own?.code.name ??
      (said === undefined || said.includes('/responses/') ? undefined : said.split(/[/\\]/).at(-1))
    if (!name) return {}
    const known = written(this.tracer)
    const before = known.get(name)
    // Besides saving work, this ends the recursion for schemas that mention themselves, such as an
    // `Order` with a list of `Order`.
    if (before) return before
    const { about, type = own ?? this.#classNamed(name) } = described(this.tracer).get(name) ?? {}
    if (!type) return {}
    const schemas = schemasOf(this.tracer)
    if (!about)
      return schemas.ofType({ type: { is: 'named', name: type.code.name, of: [] }, module: type.module })
    const inner = new Writer(this.tracer, type.module)
    // The reference has to be in `known` before the last function runs, or a schema that mentions
    // itself would be written without end.
    return schemas.declared(
      name,
      (reference) => known.set(name, reference),
      () => inner.#written(about.named, about.parts),
    )
  }

  /**
   * Where several modules define a class of this name, the first one is taken.
   */
  #classNamed(name: string): Located<'type'> | undefined {
    return this.tracer.program.defining('php', name).flatMap((module) => module.types.get(name) ?? [])[0]
  }
}

const isOperation = /^OA\\(?:Get|Post|Put|Patch|Delete|Head|Options)$/

/** What stands above a handler, or above its class if that handles nothing else. */
function marksOf(tracer: Tracing, { code, self }: Located<'function'>): readonly Mark[] {
  // Any `OA\` mark on the handler itself rules out those of its class. Without one, the class only
  // speaks for a method called `__invoke` or `action`; for others its marks could mean another
  // handler.
  const around = code.marks.some(({ name }) => name.startsWith('OA\\')) ? undefined : classOf(tracer, self)
  const isOnly = around && /^(?:__invoke|action)$/.test(code.name)
  return isOnly ? around.code.marks : code.marks
}

export function notePhpDocumented({ contract, tracer }: Reading, handler: Value): void {
  if (handler.is !== 'function') return
  const writer = new Writer(tracer, handler.scope.module)
  const answers: DocumentedAnswer[] = []
  // Serves marks that stand alone as well as those nested in an operation. Names other than
  // `Response` and `RequestBody` have no effect here.
  const about = (said: Said) => {
    if (said.name === 'Response') {
      const status = writer.text(said.named.get('response'))
      const content = said.named.get('content') ?? said.parts.find((part) => madeIn(part))
      // Only three digits count as a status, so `default` and `2XX` are passed over. An answer
      // without content is still noted, just without a schema.
      if (status && /^\d{3}$/.test(status))
        answers.push({ status, ...(content && { schema: writer.schemaOf(content) }) })
    }
    if (said.name === 'RequestBody') {
      const content = said.named.get('content') ?? said.parts.find((part) => madeIn(part))
      const schema = content && writer.schemaOf(content)
      const schemas = schemasOf(tracer)
      // What is documented replaces the body's schema only where the program's own reading leaves
      // something unknown and the documented schema leaves nothing so. A body without any types
      // stays untouched.
      const isOpen = contract.bodyTypes.size > 0 && holdsUnknown(schemas.ofInput(contract.body), schemas)
      if (schema && isOpen && !holdsUnknown(schema, schemas)) contract.body.schema = schema
    }
  }
  for (const { name, args } of marksOf(tracer, handler)) {
    if (!name.startsWith('OA\\')) continue
    const said = saidBy(name, args)
    about(said)
    if (!isOperation.test(name)) continue
    // Attributes name `responses` and `requestBody`, while comments nest them without a name; both
    // forms are gathered.
    const inner = [
      ...itemsIn(said.named.get('responses')),
      ...itemsIn(said.named.get('requestBody')),
      ...said.parts,
    ]
    for (const one of inner) {
      const made = madeIn(one)
      if (made) about(made)
    }
  }
  // Called once after the loop, so that answers from all marks arrive together, even if there are
  // none.
  noteDocumented(contract, schemasOf(tracer), answers)
}
