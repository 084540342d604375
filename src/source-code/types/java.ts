/*
 * Holds the rules by which Java types become JSON schemas, gathered in `javaTypes`. Its tables go
 * by the names of types, and its functions judge classes and fields by their annotations, many of
 * them with help from the neighbouring modules. `property` does most of the work: it first decides
 * whether a field shows at all, then whether requests or answers alone have it, and last its name,
 * whether it is required and its schema. `javaLimits` adds to that schema what validation
 * annotations demand.
 */
import type { JsonObject } from '../../base/record'
import type { Field, Mark } from '../code'
import {
  anyObject,
  argumentOf,
  binary,
  boolean,
  described,
  double,
  each,
  float,
  format,
  int32,
  int64,
  integer,
  limits,
  markOf,
  namedArgument,
  number,
  plain,
  someObject,
  string,
  textArgument,
} from './basics'
import { allWritten } from './given'
import {
  choiceOfBean,
  chosenOfBean,
  hiddenByBean,
  isWrittenAsOwn,
  kindNamed,
  kindsOfBean,
  namesIgnored,
  saidAbove,
  spellingOfBean,
  takenAs,
  textsIn,
  writerOfBean,
  writtenOfBean,
} from './java-beans'
import { isFulfilledWithout, mayBeNull, omitsOf } from './java-inclusion'
import { saidElsewhere } from './java-mixins'
import { javaPages, linked } from './java-pages'
import { readerOf, serializerOf, shapeOf, writtenAs } from './java-serializers'
import type { TypeRules } from './rules'

const isText = (field: Field) =>
  field.type?.is === 'named' && /^(?:String|CharSequence)$/.test(field.type.name)

const known: Record<string, (mark: Mark) => JsonObject | undefined> = {
  Email: () => ({ format: 'email' }),
  URL: () => ({ format: 'uri' }),
  Min: (mark) => ({ minimum: plain(argumentOf(mark, 'value')) }),
  Max: (mark) => ({ maximum: plain(argumentOf(mark, 'value')) }),
  Positive: () => ({ exclusiveMinimum: 0 }),
  PositiveOrZero: () => ({ minimum: 0 }),
  Pattern: (mark) => ({ pattern: textArgument(mark, 'regexp') }),
  Schema: (mark) => ({
    description: plain(namedArgument(mark.args, 'description')),
    example: plain(namedArgument(mark.args, 'example')),
  }),
}

export function javaLimits(field: Field): JsonObject {
  const size = markOf(field, 'Size', 'Length')
  const [least, most] = isText(field) ? ['minLength', 'maxLength'] : ['minItems', 'maxItems']
  const said = {
    [least!]: plain(size && namedArgument(size.args, 'min')),
    [most!]: plain(size && namedArgument(size.args, 'max')),
  }
  return {
    ...Object.fromEntries(Object.entries(said).filter(([, value]) => value !== undefined)),
    ...(markOf(field, 'NotBlank', 'NotEmpty') &&
      isText(field) &&
      said[least!] === undefined && { minLength: 1 }),
    ...limits(field, known),
  }
}

/** JAX-RS mostly has Jackson heed the annotations for XML, too. */
const hiding = ['JsonIgnore', 'JsonBackReference', 'JsonbTransient', 'XmlTransient']

/**
 * Annotations of Bean Validation, which can be bound to groups. `NonNull` is not among them, as it
 * knows no groups; `property` and `groupsOf` ask for it separately.
 */
const needing = ['NotNull', 'NotBlank', 'NotEmpty']

/** `@NotNull(groups = Update.class)`; Lombok's `@NonNull` holds in any case. */
function groupsOf(field: Field): readonly string[] | undefined {
  const marks = field.marks.filter(({ name }) => needing.includes(name))
  if (marks.length === 0 || markOf(field, 'NonNull')) return undefined
  return marks.flatMap((mark) => {
    const said = namedArgument(mark.args, 'groups')
    // One class or a list of them, made a list in either case.
    const all = said?.is === 'list' ? said.items : said ? [said] : []
    const names = all.flatMap((one) => (one.is === 'type' && one.type.is === 'named' ? [one.type.name] : []))
    return names.length > 0 ? names : ['Default']
  })
}

/**
 * `basics` and `holds` go by simple names such as `List`, `wraps` by names with their package,
 * since several packages have a `Page`.
 */
export const javaTypes: TypeRules = {
  basics: {
    ...each(
      'String CharSequence char Character Currency Locale ZoneId TimeZone DateTimeZone Class StringBuilder Pattern Charset InetAddress YearMonth Month',
      string,
    ),
    ...each('boolean Boolean AtomicBoolean BooleanParam', boolean),
    ...each('int Integer short Short byte Byte AtomicInteger Year IntParam', int32),
    ...each('long Long AtomicLong LongAdder LongParam', int64),
    OptionalInt: int32,
    OptionalLong: int64,
    OptionalDouble: double,
    BigInteger: integer,
    ...each('float Float', float),
    ...each('double Double', double),
    ...each('BigDecimal Number', number),
    ...each('byte[]', format('byte')),
    'char[]': string,
    SseEmitter: string,
    Void: { type: 'null' },
    ...each(
      'MultipartFile File Resource InputStream InputStreamResource StreamingResponseBody FilePart CompletedFileUpload FormDataBodyPart StreamedFile FileUpload EntityPart',
      binary,
    ),
    LocalDate: format('date'),
    LocalTime: format('time'),
    ...each(
      'Date DateTime LocalDateTime Instant ZonedDateTime OffsetDateTime Timestamp',
      format('date-time'),
    ),
    DayOfWeek: {
      type: 'string',
      enum: 'MONDAY TUESDAY WEDNESDAY THURSDAY FRIDAY SATURDAY SUNDAY'.split(' '),
    },
    TimeUnit: {
      type: 'string',
      enum: 'NANOSECONDS MICROSECONDS MILLISECONDS SECONDS MINUTES HOURS DAYS'.split(' '),
    },
    Duration: format('duration'),
    ...each('UUID UUIDParam', format('uuid')),
    ...each('URI URL', format('uri')),
    JsonNode: someObject,
    ObjectNode: anyObject,
    ...each('RepresentationModel ResourceSupport', linked),
    ProblemDetail: {
      type: 'object',
      properties: { ...each('type instance', format('uri')), ...each('title detail', string), status: int32 },
    },
    // What Spring Security has of its kind holds that.
    ...each(
      'GrantedAuthority SimpleGrantedAuthority',
      allWritten({ type: 'object', properties: { authority: string } }),
    ),
    PanacheEntity: allWritten({ type: 'object', properties: { id: int64 } }),
  },
  wraps: javaPages,
  holds: {
    ...each(
      'ResponseEntity HttpEntity RequestEntity HttpResponse MutableHttpResponse Mono Single Maybe CompletableFuture CompletionStage Future Callable DeferredResult Uni RestResponse Optional ServerSentEvent',
      'itself',
    ),
    ...each(
      'List ArrayList Set HashSet Collection Iterable Flux Multi Flowable Stream Publisher SortedSet LinkedList LinkedHashSet TreeSet EnumSet Queue Deque Vector CopyOnWriteArrayList AbstractList AbstractSet AbstractCollection ForwardingList ImmutableList ImmutableSet ImmutableSortedSet ImmutableCollection',
      'list',
    ),
    ...each(
      'Map HashMap TreeMap LinkedHashMap SortedMap NavigableMap ConcurrentMap ConcurrentHashMap EnumMap ImmutableMap ImmutableSortedMap',
      'map',
    ),
  },
  written: writtenOfBean,
  mixed: saidElsewhere,
  below: saidAbove,
  hides: hiddenByBean,
  writer: writerOfBean,
  converter: serializerOf,
  chosen: chosenOfBean,
  kinds: kindsOfBean,
  kindNamed,
  isWrittenAsOwn,
  isUnseen: (owner) => markOf(owner, 'JsonIgnoreType') !== undefined,
  property(field, owner) {
    // `undefined` means that there is no such property, neither in requests nor in answers. These
    // checks and the two returns below come before anything is worked out.
    if (field.fixed || field.hidden || markOf(field, ...hiding)) return undefined
    // Set only if the class ignores this very field, so that the two flags below stay falsy for
    // its other fields.
    const ignored = namesIgnored(owner).includes(field.name)
      ? markOf(owner, 'JsonIgnoreProperties')
      : undefined
    const [isOnlyWritten, isOnlyTaken] = ['allowGetters', 'allowSetters'].map(
      (name) => ignored && plain(namedArgument(ignored.args, name)) === true,
    )
    if (ignored && !isOnlyWritten && !isOnlyTaken) return undefined
    // Works the other way round from ignoring: once the annotation is there, a field it doesn't
    // name is left out.
    const shown = markOf(owner, 'JsonIncludeProperties')
    if (shown && !textsIn(shown).includes(field.name)) return undefined
    const access = namedArgument(markOf(field, 'JsonProperty')?.args ?? [], 'access')
    const way = access?.is === 'member' || access?.is === 'name' ? access.name : undefined
    const isWriteOnly = isOnlyTaken || way === 'WRITE_ONLY'
    // `@Null String createdAt`: only answers have it.
    const refused = markOf(field, 'Null')
    const isRefused = refused !== undefined && !namedArgument(refused.args, 'groups')
    const isReadOnly = field.computed || isOnlyWritten || isRefused || way === 'READ_ONLY'
    const own = markOf(field, 'JsonProperty') ?? markOf(field, 'JsonGetter', 'JsonbProperty')
    // The field passed in need not be the one that `owner` lists under its name. `held` is passed
    // on below if the type there is another object; the comparison is by identity, not by name.
    const held = owner.fields.find((one) => one.name === field.name)?.type
    const name = textArgument(
      own?.args.some((one) => !one.name || one.name === 'value') ? own : undefined,
      'value',
    )
    const isAsked = field.marks.some(
      (mark) => mark.name === 'NonNull' || (needing.includes(mark.name) && !isFulfilledWithout(field, mark)),
    )
    const groups = isAsked ? groupsOf(field) : undefined
    const flat = markOf(field, 'JsonUnwrapped')
    return {
      name: name ?? field.name,
      ...(name !== undefined && { isNamed: true }),
      // Answers have each property, unless one is left out.
      required: isAsked || !isWriteOnly,
      isGiven: !isAsked,
      ...(!isWriteOnly && mayBeNull(field) && { isNullable: 'answered' }),
      omits: omitsOf(field) ?? omitsOf(owner),
      ...(groups && { groups }),
      isUnchecked: !markOf(field, 'Valid'),
      isFlat: Boolean(flat ?? markOf(field, 'JsonAnyGetter')),
      ...(flat && { around: ['prefix', 'suffix'].map((one) => plain(namedArgument(flat.args, one)) ?? '') }),
      without: namesIgnored(field),
      isTakenWhole:
        plain(namedArgument(markOf(field, 'JsonIgnoreProperties')?.args ?? [], 'allowSetters')) === true,
      ...writtenAs(field),
      taken: takenAs(field, owner),
      reader: readerOf(field),
      ...(held && held !== field.type && { held }),
      schema: {
        ...described(field.doc),
        ...javaLimits(field),
        ...(isWriteOnly && { writeOnly: true }),
        ...(isReadOnly && { readOnly: true }),
      },
    }
  },
  spelling(owner) {
    const said = markOf(owner, 'JsonNaming')
    return said && spellingOfBean(JSON.stringify(argumentOf(said) ?? ''))
  },
  choice(field, owner, { choices }) {
    const own = textArgument(markOf(field, 'JsonProperty'), 'value')
    if (own !== undefined) return own
    // With the shape `OBJECT`, Jackson writes a constant of an enum as an object, so no single
    // text stands for it.
    if (!field.fixed || field.value?.is !== 'list' || shapeOf(owner) === 'OBJECT') return undefined
    return choiceOfBean(field, owner, choices)
  },
}
