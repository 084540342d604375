import { type Expression, type Field, named, type Type, type TypeCode } from '../code'
import { hasNullables } from '../program/links/csharp-nullables'
import type { Meaning } from '../program/meanings'
import type { Tracing } from '../program/natives'
import type { Typed } from '../program/values'
import { csharpTypes, isNeeded } from './csharp'

const isText =
  /^(?:string|String|Uri|byte\[\]|IFormFile|IFormFileCollection|Stream|Version|object|Json(?:Object|Node|Document)|(?:NetTopologySuite\.Geometries\.)?(?:Geometry|Point|LineString|Polygon|Multi\w+))$/

/** Whether what is left out of a request is null, and not zero. */
export function isReference(tracer: Tracing, typed: Typed): boolean {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'form') return meaning.type.is === 'list'
  if (meaning.is === 'foreign')
    return isText.test(meaning.name) || /^(?:list|map)$/.test(csharpTypes.holds[meaning.name] ?? '')
  const { code, module } = meaning
  return code.sort !== 'enum' && !/\bstruct\s/.test(tracer.program.excerpt(module.path, code.line, code.line))
}

const mayLack = (one: Expression | undefined): boolean =>
  one?.is === 'member' ? one.isIfThere === true || mayLack(one.of) : one?.is === 'call' && mayLack(one.to)

/** Whether a property is null until something is set, where a program doesn't tell types that may be null from others. */
export function isNullAtFirst(tracer: Tracing, field: Field, typed: Typed): boolean {
  if (typed.module.language !== 'csharp' || /^id$/i.test(field.name)) return false
  // `public IReadOnlyList<Event> Events => _events?.AsReadOnly();`
  if (field.computed) return mayLack(field.value) && hasNullables(tracer.program, typed.module.path) === false
  // Files only come with forms, which know no null.
  if (typed.type.is === 'named' && typed.type.name.startsWith('IFormFile')) return false
  if (field.value && !(field.value.is === 'constant' && field.value.value === null)) return false
  return (
    field.marks.every((mark) => mark.name !== 'Key' && !isNeeded(mark)) &&
    hasNullables(tracer.program, typed.module.path) === false &&
    isReference(tracer, typed)
  )
}

/** `new CarDto { Owner = car.Owner?.Name }`: the program puts nothing there at times, though its type says there is something. */
export const isLeftEmpty = (tracer: Tracing, { name }: TypeCode, field: Field, typed: Typed): boolean =>
  typed.module.language === 'csharp' &&
  (tracer.program.emptied.has(`${name}.${field.name}`) ||
    mayBeNullAt(tracer, tracer.program.mapped.get(`${name}.${field.name}`))) &&
  isReference(tracer, typed)

/** Whether the type of the last member says so: `Car.Owner.Name` */
function mayBeNullAt({ program, meanings }: Tracing, place = ''): boolean {
  const [first = '', ...members] = place.split('.')
  let [module] = program.defining('csharp', first)
  let type: Type | undefined = named(first)
  for (const name of members) {
    const of: Meaning | undefined = type && module && meanings.of({ type, module })
    if (of?.is !== 'defined') return false
    module = of.module
    type = of.code.fields.find((one) => one.name === name)?.type
  }
  return members.length > 0 && type?.is === 'nullable'
}

/** What types build on without having more fields: interfaces, and classes that are there for what they do. */
export const addsNoFields =
  /(?:^|\.)(?:I[A-Z]\w*|[Oo]bject|DynamicObject|DbContext|MarshalByRefObject|ObservableObject|ValueObject|\w*(?:Attribute|Comparable|Equatable|EventArgs|Exception))$/
