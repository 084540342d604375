const irregularPlurals = new Map([
  ['child', 'children'],
  ['person', 'people'],
  ['man', 'men'],
  ['woman', 'women'],
  ['foot', 'feet'],
  ['tooth', 'teeth'],
  ['goose', 'geese'],
  ['mouse', 'mice'],
  ['ox', 'oxen'],
  ['data', 'data'],
  ['info', 'info'],
  ['metadata', 'metadata'],
  ['schema', 'schemas'],
])
const irregularSingulars = new Map([...irregularPlurals].map(([singular, plural]) => [plural, singular]))

export const snakeCase = (text: string): string =>
  text
    .replace(/(?<=[a-z0-9])(?=[A-Z])/g, '_')
    // Not before the end of "FAQs".
    .replace(/(?<=[A-Z])(?=[A-Z](?!s(?![a-z]))[a-z])/g, '_')
    .replace(/[-\s_]+/g, '_')
    .toLowerCase()
    .replace(/^_|_$/g, '')

const capitalize = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1)

export const pascalCase = (text: string): string =>
  (text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).map(capitalize).join('')

/** "Users", but not "Address", "Status" or "Analysis". */
const isPlural = (word: string): boolean =>
  /[^siu]s$/i.test(word) && !/[A-Z]S$|(?:[Aa]lias|[Aa]tlas|[Bb]ias|[Cc]anvas|[Ll]ens)$/.test(word)

/** "Nurses", "houses" and "expenses", but not "addresses", "statuses" or "lenses". */
const endsInSilentE = (plural: string): boolean =>
  /ses$/i.test(plural) && !/(?:s|[^ao]u|alia|atla|bia|canva|len)ses$/i.test(plural)

export function pluralize(word: string): string {
  const trimmed = word.trim()
  const irregular = irregularPlurals.get(trimmed.toLowerCase())
  if (irregular) return irregular
  if (/(?!\p{Script=Latin})\p{L}$/u.test(trimmed) || isPlural(trimmed)) return trimmed
  if (/(?:[sxz]|[cs]h)$/i.test(trimmed)) return `${trimmed}es`
  if (/[b-df-hj-np-tv-z]y$/i.test(trimmed)) return `${trimmed.slice(0, -1)}ies`
  return `${trimmed}s`
}

export function singularize(word: string): string {
  const trimmed = word.trim()
  const irregular = irregularSingulars.get(trimmed.toLowerCase())
  if (irregular) return irregular
  if (/(?:[sxz]|[cs]h)es$/i.test(trimmed) && !endsInSilentE(trimmed)) return trimmed.slice(0, -2)
  if (/[b-df-hj-np-tv-z]ies$/i.test(trimmed)) return `${trimmed.slice(0, -3)}y`
  return trimmed.replace(/(?<!s)s$/i, '')
}

/** MySQL takes no longer names for tables and columns, and Oracle none of more bytes. */
const longestName = 64
const mostBytes = 128

const bytesOf = (name: string): number =>
  name.replace(/[\u0800-\uffff]/g, '---').replace(/[\u0080-\u07ff]/g, '--').length

/** MySQL's names know no signs beyond the basic plane, such as emoji. */
export const withoutEmoji = (name: string): string => name.replace(/[\u{10000}-\u{10ffff}]/gu, '_')

/** A name that every database takes, whole or shortened before its end. */
export function fitName(name: string, end = ''): string {
  let start = withoutEmoji(name).slice(0, longestName - end.length)
  while (bytesOf(start) + end.length > mostBytes) start = start.slice(0, -1)
  return start + end
}

/** The wanted name as databases take it, with a number at its end where that is taken. */
export function freeName(wanted: string, isTaken: (name: string) => boolean): string {
  let name = fitName(wanted)
  for (let count = 2; isTaken(name); count++) name = fitName(wanted, `_${count}`)
  return name
}

export const physicalName = (text: string): string => fitName(snakeCase(text))

/** The same for all who write its words in one, or apart. */
export const withoutJoints = (name: string): string => snakeCase(name).replaceAll('_', '')

export const defaultTableName = (name: string): string => physicalName(pluralize(pascalCase(name)))

const verbs: Record<string, string> = { post: 'Create', put: 'Replace', patch: 'Update', delete: 'Delete' }

/** What the inline schema of an operation's body is called, by the end of its path: "CreateUserRequest" for POST /users. */
export function inlineEntityName(
  method: string,
  path: string,
  suffix: 'Request' | 'Response' | 'Item',
  segments = 1,
): string {
  const reading = suffix === 'Request' ? 'Query' : 'List'
  const verb = method === 'get' ? reading : (verbs[method] ?? method)
  const end = path.split('/').filter(Boolean).slice(-segments).join('-') || 'Resource'
  const resource = end
    .replace(/\{([^}]*)\}/g, '$1')
    .split(/[-_]/)
    .map(singularize)
    .join('-')
  return verb + pascalCase(resource) + suffix
}

/** Under this key a table is the same in the model, the live database and the diagram. */
export const tableKey = (name: string): string =>
  withoutEmoji(name.slice(name.lastIndexOf('.') + 1))
    .replace(/[`"[\]]/g, '')
    .trim()
    .toLowerCase()

/** What the schema made of a live table is called. OpenAPI wants ASCII there. */
export function componentNameForTable(tableName: string): string {
  const words = tableName.slice(tableName.lastIndexOf('.') + 1).match(/[A-Za-z0-9]+/g) ?? []
  return capitalize(singularize(words.map(capitalize).join(''))) || 'GeneratedComponent'
}
