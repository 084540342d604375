import type { JsonObject } from '../../base/record'

/** How a framework writes the variables of a path, and whether a slash at its end counts. */
export interface PathStyle {
  /** Each way in which a request may write it: parts may be left out. */
  forms(path: string): PathForm[]
  isStrict?: boolean
  /** A path goes on right where that of its group ends: `/user` and `s` are `/users`. */
  isGlued?: boolean
  /** A route takes the place of an earlier one with the same path. */
  isReplacing?: boolean
}

export interface PathForm {
  /** With its variables as `{name}`. */
  path: string
  /** What is said of their types. */
  types: Record<string, JsonObject>
}

const integer: JsonObject = { type: 'integer' }
const string: JsonObject = { type: 'string' }
const number: JsonObject = { type: 'number' }

/** What a condition such as `int` or `[0-9]+` says of a variable. */
export function typeOfCondition(condition: string): JsonObject | undefined {
  const one = condition.replace(/\(.*$/s, '')
  if (/^(?:int|long|i32|i64|u32|u64|usize)$/.test(one)) return integer
  if (/^(?:float|double|decimal|f32|f64)$/.test(one)) return number
  if (/^(?:uuid|guid)$/i.test(one)) return { type: 'string', format: 'uuid' }
  if (/^(?:bool)$/.test(one)) return { type: 'boolean' }
  if (one === 'datetime') return { type: 'string', format: 'date-time' }
  if (/^(?:string|str|slug|path|alpha|any|default)$/.test(one)) return string
  if (/^\^?(?:\[1-9\])?(?:\\d|\[0-9\])(?:[+*]|\{[\d,]+\})\$?$/.test(condition)) return integer
  // `en|fr`
  if (/^[\w-]+(?:\|[\w-]+)+$/.test(condition)) return { type: 'string', enum: condition.split('|') }
  if (!condition) return undefined
  const whole = condition.includes('|') ? `(?:${condition})` : condition
  return { type: 'string', pattern: condition.startsWith('^') ? condition : `^${whole}$` }
}

type Piece = string | { name: string; condition?: string | undefined; isOptional?: boolean }

/** So many parts of one path are left out in all ways. */
const mostOptional = 4

/** Puts the pieces together in each way in which some may be left out: the shortest first, the whole at last. */
function formsOf(pieces: readonly Piece[]): PathForm[] {
  const form = (of: readonly Piece[]): PathForm => {
    const types: PathForm['types'] = {}
    const path = of
      .map((piece) => {
        if (typeof piece === 'string') return piece
        const type = piece.condition === undefined ? undefined : typeOfCondition(piece.condition)
        if (type) types[piece.name] = type
        return `{${piece.name}}`
      })
      .join('')
    return { path: path.replace(/\/{2,}/g, '/') || '/', types }
  }
  const optional = pieces
    .filter((piece) => typeof piece !== 'string' && piece.isOptional)
    .slice(-mostOptional)
  const found = new Map<string, PathForm>()
  for (let ways = 2 ** optional.length - 1; ways >= 0; ways--) {
    const left = new Set(optional.filter((_, index) => ways & (1 << index)))
    const one = form(pieces.filter((piece) => !left.has(piece)))
    if (left.size > 0) one.path = one.path.replace(/(?<=.)[/.]$/, '')
    // Of `/:year?/:month?`, a month never comes alone.
    const shape = one.path.replace(/\{[^}]*\}/g, '{}')
    if (!found.has(shape)) found.set(shape, one)
  }
  return [...found.values()]
}

function split(path: string, variable: RegExp, piece: (match: RegExpExecArray) => Piece): Piece[] {
  const pieces: Piece[] = []
  let end = 0
  for (const match of path.matchAll(variable)) {
    pieces.push(path.slice(end, match.index), piece(match as RegExpExecArray))
    end = match.index + match[0].length
  }
  return [...pieces, path.slice(end)]
}

/** `(/shops/:shop(\\d+))?` */
const optionalGroup = /\((\/(?:[^()]|\((?:[^()]|\([^()]*\))*\))*)\)\?/

/** `/users/:id(\\d+)`, `/files/*path`, `/:lang?`, `/users{/:id}`, `/pads/:pad{/:revision}/export` */
export const colons = (isStrict = false): PathStyle => ({
  isStrict,
  forms: (path) =>
    // `/+users` may have more than one slash, and `/users/$` says where the path ends, as every path does.
    withAndWithout(path.replace(/\/\?(?=\*|$)|\/\+/g, '/').replace(/\/?\$$/, ''), optionalGroup)
      .flatMap((one) => withAndWithout(one, /(?:(?<!:\w+)|(?=\{[/.]:))\{([^{}]*[:*][^{}]*|\/)\}/))
      .flatMap(withEach)
      .flatMap(colonForms),
})

/** `/users/:user-id/*rest`: the name of a variable goes on to the next slash. */
export const segments = (isStrict = false): PathStyle => ({
  isStrict,
  forms: (path) =>
    braces(isStrict).forms(
      path
        .replace(/:([^/]+)/g, (_, name: string) => `{${name.replace(unnamed, '')}}`)
        .replace(/\*([^/]+)$/, '{$1:path}'),
    ),
})

/** What only the running program knows may be the name of a variable, too: `/:${id}`. */
const unnamed = /[\u0003\u0004]/g

function colonForms(path: string): PathForm[] {
  let count = 0
  return formsOf(
    split(
      path,
      /:((?:\w|[\u0003\u0004])+)(?:\(((?:[^()]|\([^()]*\))*)\)|\{((?:[^{}]|\{[^{}]*\})*)\}|<([^>]*)>)?(\?|\*\??|\+)?|\*(\w*)|\(\.\*\)|\(((?:[^()/]|\([^()]*\))+)\)(?=\/|$)/g,
      ([, name, one, two, three, repeated, rest, alone]) =>
        name === undefined
          ? // `/v([1-9]\\d*)/users` gives its variable no name.
            {
              name: rest || `${alone === undefined ? 'rest' : 'part'}${count++ ? count : ''}`,
              condition: alone,
            }
          : {
              name: name.replace(unnamed, ''),
              condition: one ?? two ?? three,
              isOptional: repeated?.endsWith('?') ?? false,
            },
    ),
  )
}

/** `/(v4|latest)/users` has no variable: each of these is an address of its own. */
function withEach(path: string): string[] {
  const found = /(?<!:\w+)\((?:\?:)?([\w.-]+(?:\|[\w.-]+){1,5})\)(\??)(?![*+])/.exec(path)
  if (!found) return [path]
  const [whole, words = '', optional] = found
  const end = path.slice(found.index + whole.length)
  return [...(optional ? [''] : []), ...words.split('|')].flatMap((word) =>
    withEach(path.slice(0, found.index) + word + end),
  )
}

/** Both ways to write a path of which a part may be left out, for each such part. */
function withAndWithout(path: string, part: RegExp): string[] {
  const open = part.exec(path)
  if (!open) return [path]
  const [start, end] = [path.slice(0, open.index), path.slice(open.index + open[0].length)]
  return [...withAndWithout(start + end, part), ...withAndWithout(start + open[1]! + end, part)]
}

/** `{id:int?}`, `{path:(/.+)?}`; of `{kind:[^/]+/?}`, only the end may be left out. */
function mayBeNothing(condition: string): boolean {
  if (/^\w/.test(condition)) return true
  try {
    return new RegExp(`^(?:${condition})$`).test('')
  } catch {
    return true
  }
}

/** `/users/{id:int}`, `/{id:[0-9]+}`, `/{id<\\d+>?1}`, `/{*rest}`, `/{id?}`, `/files/**`, `/{[path:[^.]*}` */
export const braces = (isStrict = false): PathStyle => ({
  isStrict,
  forms: (path) => {
    let count = 0
    return formsOf(
      split(
        path,
        /\{([*!]{0,2})\[?(\w[\w-]*)(?:\.\.\.)?(?::((?:[^{}]|\{[^{}]*\})*)|<([^>]*)>)?(?:=[^}]*)?(\??)[^{}]*\}|\/\*{1,2}(\w*)$|\*+/g,
        ([whole, , name, one, two, optional, rest]) => {
          if (rest !== undefined) return { name: rest || 'rest' }
          // Any one part of an address has no name.
          if (name === undefined) return { name: `part${count++ ? count : ''}` }
          const said = (one ?? two)?.trim()
          const isOptional = optional === '?' || (/\?\}$/.test(whole) && (!one || mayBeNothing(said!)))
          return { name, condition: isOptional ? said?.replace(/\?$/, '') : said, isOptional }
        },
      ).flatMap((piece): Piece[] =>
        typeof piece !== 'string' && piece.name === 'rest' ? ['/', piece] : [piece],
      ),
    )
  },
})

/** `/{group:core}/{id:[0-9]+}`: what follows a name is a pattern, and one that allows a single word is that word. */
export const patterns = (isStrict = false): PathStyle => ({
  isStrict,
  forms: (path) => braces(isStrict).forms(path.replace(/\{[\w-]+:\s*([\w-]+)\}/g, '$1')),
})

/** `/users/<int:id>`, `/<id>`, `/<path..>`, `/<regex("[0-9a-f]{8}"):id>` */
export const angles = (isStrict = true): PathStyle => ({
  isStrict,
  forms: (path) =>
    formsOf(
      split(
        path,
        /<(?:([\w()=", -]+|\w+\((?:"[^"]*"|'[^']*')\)):)?(\w+)(?:\.\.)?>/g,
        ([, condition, name]) => ({
          name: name!,
          condition,
        }),
      ),
    ),
})

/** Parts in brackets may be left out: `/users[/{id}]`. */
export const brackets: PathStyle = {
  isStrict: true,
  forms: (path) => {
    // The rule of a variable may have brackets of its own.
    const variables: string[] = []
    const plain = path.replace(
      /\{(?:[^{}]|\{[^{}]*\})*\}/g,
      (one) => `\u0005${variables.push(one) - 1}\u0006`,
    )
    const found = new Map<string, PathForm>()
    for (const one of withAndWithout(plain, /\[([^[\]]*)\]/)) {
      const whole = one.replace(/\u0005(\d+)\u0006/g, (_, index: string) => variables[Number(index)]!)
      for (const form of braces(true).forms(whole)) found.set(form.path, form)
    }
    return [...found.values()]
  },
}
