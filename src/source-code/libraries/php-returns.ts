/*
 * Says what methods of Carbon, Laravel's facades and helpers, and further PHP functions give back,
 * mostly as a bare schema whatever the arguments are. The tables are built once from strings of
 * names, by `gives`, `each` and `methodsOf`, and merged into one flat record. Only a few entries
 * look at their arguments or at `self`: `data_get` and `array_column` follow names into the traced
 * value, so that the shape of what they read isn't lost.
 */
import type { JsonObject } from '../../base/record'
import { type Call, methodsOf, type Native } from '../program/natives'
import { list, oneOf, plainTextOf, shaped, text, unknown } from '../program/values'
import { boolean, each, format, integer, number, string } from '../types/basics'

// What methods of well-known classes give: of most, the type is enough.

const moment = format('date-time')

/**
 * A new value is made at each call, around the one schema object that all names of the group
 * share.
 */
const gives =
  (schema: JsonObject): Native =>
  () =>
    shaped(schema)

/**
 * `{ Hash: 'make' }` with the string schema becomes the method `make` of `Hash`, giving a string.
 * A key such as `Storage.disk()` stands for what that call gives, so
 * `Storage::disk('local')->url($path)` is found as well as `Storage::url($path)`. One class may
 * appear in several tables, as long as each method is in just one of them: a later spread would
 * win.
 */
const table = (schema: JsonObject, methods: Record<string, string>): Record<string, Native> =>
  Object.assign(
    {},
    ...Object.entries(methods).map(([type, names]) => methodsOf([type], each(names, gives(schema)))),
  )

/** `App::environment()`, `App::environment('local')` */
const asked =
  (one: JsonObject, all: JsonObject): Native =>
  ({ args }: Call) =>
    shaped(args.length > 0 ? one : all)

/**
 * Carbon builds its method names from these units, so a unit added here reaches the `add`, `sub`,
 * `diffIn`, `startOf` and `endOf` methods at once.
 */
const units = 'Second Minute Hour Day Week Month Quarter Year Decade Century Weekday'.split(' ')
/**
 * Gives the singular and the plural of each unit: `both('add')` begins `addSecond addSeconds
 * addMinute addMinutes` and has 22 names for the 11 units.
 */
const both = (start: string) => units.flatMap((unit) => [start + unit, `${start}${unit}s`]).join(' ')
/**
 * `Day` gives `startOfDay` and `endOfDay`; these have no plural.
 */
const around = units.flatMap((unit) => [`startOf${unit}`, `endOf${unit}`]).join(' ')

/**
 * Methods under `any` are known by name alone, whatever they are called on, so a name belongs
 * there only if it means the same for other classes. The `diffIn` methods give a number and not an
 * integer, since Carbon may count in fractions.
 */
export const phpReturns: Record<string, Native> = {
  ...methodsOf(
    ['Carbon', 'CarbonImmutable', 'Date'],
    each(
      'parse create createFromFormat createFromTimestamp createFromTimestampMs createFromDate make instance now today yesterday tomorrow',
      gives(moment),
    ),
  ),
  ...each('today yesterday tomorrow Carbon CarbonImmutable DateTime', gives(moment)),
  ...methodsOf(['any'], {
    ...each(
      `${both('add')} ${both('sub')} ${around} addRealSeconds setTimezone toImmutable toMutable`,
      gives(moment),
    ),
    ...each(both('diffIn'), gives(number)),
    ...each(
      'isPast isFuture isToday isTomorrow isYesterday isWeekend isWeekday isSameDay isSameMonth greaterThan lessThan greaterThanOrEqualTo lessThanOrEqualTo',
      gives(boolean),
    ),
    getTimestamp: gives(integer),
    // Files
    ...each(
      'getFilename getBasename getExtension getPathname getRealPath getRelativePathname getClientOriginalName getClientOriginalExtension getClientMimeType getMimeType guessExtension hashName temporaryUrl',
      gives(string),
    ),
    ...each('getMTime getCTime getClientSize', gives(integer)),
    // Tokens of JWT guards
    ...each('tokenById fromUser fromSubject', gives(string)),
  }),
  ...table(string, {
    Str: 'after afterLast apa ascii before beforeLast between camel charAt chopStart deduplicate excerpt finish headline inlineMarkdown limit markdown mask orderedUuid padBoth padLeft padRight password plural pluralStudly random remove replace replaceArray replaceFirst replaceLast replaceMatches reverse singular slug squish start substr swap title toBase64 transliterate ucfirst ulid uuid words wrap',
    Crypt: 'encrypt encryptString decryptString',
    Hash: 'make',
    URL: 'to route signedRoute temporarySignedRoute current full previous asset secureAsset action',
    Storage: 'url temporaryUrl path mimeType get putFile putFileAs',
    'Storage.disk()': 'url temporaryUrl path mimeType get putFile putFileAs',
    File: 'get extension name basename dirname mimeType hash sharedGet',
    App: 'version getLocale currentLocale',
    'app()': 'version getLocale currentLocale',
    Session: 'getId token',
    Blade: 'render',
    'view()': 'render',
    Artisan: 'output',
    Lang: 'get choice',
  }),
  ...table(boolean, {
    Str: 'contains containsAll endsWith startsWith is isAscii isJson isUrl isUuid isUlid isMatch doesntContain',
    Hash: 'check needsRehash',
    URL: 'hasValidSignature isValidUrl',
    Storage: 'exists missing put delete append prepend copy move makeDirectory deleteDirectory',
    'Storage.disk()': 'exists missing put delete append prepend copy move makeDirectory deleteDirectory',
    File: 'exists missing isDirectory isFile isWritable isReadable delete copy move makeDirectory deleteDirectory',
    Gate: 'allows denies check any none has',
    'Gate.forUser()': 'allows denies check any none',
    Cache: 'has missing put add forever forget flush',
    Schema: 'hasTable hasColumn hasColumns',
    App: 'isLocal isProduction runningInConsole runningUnitTests isDownForMaintenance',
    'app()': 'isLocal isProduction runningInConsole runningUnitTests isDownForMaintenance',
    Auth: 'check guest validate hasUser viaRemember',
    'auth()': 'check guest validate hasUser viaRemember',
    RateLimiter: 'tooManyAttempts',
    Route: 'has is currentRouteNamed',
    Session: 'has exists missing',
    Lang: 'has',
  }),
  ...table(integer, {
    Str: 'length wordCount substrCount',
    Storage: 'size lastModified',
    'Storage.disk()': 'size lastModified',
    File: 'size lastModified',
    Cache: 'increment decrement',
    RateLimiter: 'attempts availableIn hit remaining retriesLeft',
  }),
  ...each('App.environment app().environment', asked(boolean, string)),
  ...each(
    'extension_loaded ini_set defined is_null is_scalar is_float is_iterable is_countable is_readable is_writable is_link is_resource version_compare openssl_verify mail unlink mkdir rename copy array_is_list array_any array_all',
    gives(boolean),
  ),
  ...each(
    'php_sapi_name sys_get_temp_dir getcwd gethostname basename strtr strrev nl2br ctime tempnam mb_strimwidth wordwrap random_bytes password_hash openssl_random_pseudo_bytes inet_ntop get_debug_type locale_get_display_name csrf_token encrypt bcrypt secure_url secure_asset storage_path public_path resource_path database_path config_path lang_path mix php_ini_loaded_file ini_get',
    gives(string),
  ),
  ...each(
    'mb_substr_count substr_count memory_get_peak_usage getmypid mktime gmmktime hrtime intdiv',
    gives(integer),
  ),
  // `data_get($order, 'customer.name')`
  data_get: ({ tracer, module, args: [of, path, usual] }) => {
    // `customer.name` becomes `customer` and `name`; a path that isn't plain text gives undefined
    // here.
    const names = plainTextOf(path)?.split('.')
    // A `*` would gather values from many items, which isn't followed. In these cases the third
    // argument, PHP's default, is all that can be given, and without one the result is unknown.
    if (!of || !names || names.includes('*')) return usual ?? unknown
    // Starts at the whole and takes one member after the other: first `customer` of the order,
    // then `name` of that.
    return names.reduce((from, name) => tracer.member(from, name, module), of)
  },
  array_column: ({ tracer, module, args: [of, name] }) => {
    const said = plainTextOf(name)
    // The first item stands for all of them, as rows of one list are taken to be alike.
    const [item] = of ? tracer.itemsOf(oneOf(of)) : []
    // The list is open, because one member is known but not how many rows there are. Without an
    // item or a plain name nothing can be said.
    return item && said !== undefined ? list([tracer.member(item, said, module)], true) : unknown
  },
  'any.__toString': ({ self }) => (self?.is === 'text' ? text(self.text) : shaped(string)),
}
