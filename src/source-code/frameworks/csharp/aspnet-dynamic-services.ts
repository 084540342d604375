/*
 * Tells whether a class is a service that acts as a controller, and gives it a start address and a
 * function that works out verb and path for a method. The interface found among its bases picks a
 * `Way`, and that table entry then decides endings, verbs and spelling.
 */
import type { FunctionCode, Type, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { type Module, plainTextOf } from '../../program/values'
import { each } from '../../types/basics'
import { dashed } from '../dashed'
import { Marks } from '../marks'
import { joinPaths } from '../routes'
import { verbs } from './aspnet-marks'
import { settingNamed } from './aspnet-settings'

// `class UserService : IDynamicApi`: any service may say that it is a controller. Three packages do so, each in its way.

interface Way {
  /** What the name of a class may end with, which its address lacks. */
  ending: RegExp
  /** The argument of the mark that names the part of the program. */
  area: string
  /** The first words of methods that say what they answer. */
  first: Record<string, string>
  /**
   * The verb word stays in the address: `GetUser` is not cut to `User`.
   */
  keepsFirst?: true
  /** A name as it stands in an address. */
  written(name: string, tracer: Tracing): string
  /** Simple parameters are parts of an address. */
  hasParameters?: true
}

const first = {
  ...each('Add Create Insert Submit Post', 'POST'),
  ...each('Get Find Fetch Query', 'GET'),
  ...each('Update Change Put', 'PUT'),
  ...each('Delete Remove', 'DELETE'),
}

/**
 * Without `Change` here, `ChangeName` falls back to POST and keeps its whole name.
 */
const { Change: _, ...withoutChange } = first

/** The settings of a program may change how names are written. */
function configured(name: string, tracer: Tracing): string {
  const says = (setting: string) => settingNamed(tracer, `DynamicApiControllerSettings:${setting}`)
  const separator = /false/i.test(says('SplitCamelCase') ?? '') ? '' : (says('CamelCaseSeparator') ?? '-')
  // `UserName` becomes `User-Name` by default. A `$` in the separator is doubled, as `replace`
  // would otherwise read it as part of a pattern.
  const split = name.replace(/([a-z\d])([A-Z])/g, `$1${separator.replaceAll('$', '$$$$')}$2`)
  // Lowercase is the default; `AsLowerCamelCase` counts only once `LowercaseRoute` says false.
  if (!/false/i.test(says('LowercaseRoute') ?? '')) return split.toLowerCase()
  return /true/i.test(says('AsLowerCamelCase') ?? '')
    ? split.replace(/^[A-Z]/, (one) => one.toLowerCase())
    : split
}

const ways: Record<string, Way> = {
  IDynamicApi: {
    ending: /(?:App|Application)?Service$/,
    area: 'Area',
    first: { ...first, Batch: 'PUT', ...each('Soft Clear', 'DELETE') },
    keepsFirst: true,
    written: dashed,
  },
  IDynamicWebApi: { ending: /(?:App|Application)Service$/, area: 'Module', first, written: (name) => name },
  IDynamicApiController: {
    ending: /(?:AppServices?|ApiController|Controller|Services?)$/,
    area: 'Module',
    first: { ...withoutChange, Clear: 'DELETE', Patch: 'PATCH' },
    written: configured,
    hasParameters: true,
  },
}

/**
 * Goes depth first through the bases, so the first match in their order wins. The depth limit also
 * ends a circle of bases.
 */
function wayOf(tracer: Tracing, code: TypeCode, module: Module, depth = 0): Way | undefined {
  for (const type of code.bases) {
    if (type.is === 'named' && Object.hasOwn(ways, type.name)) return ways[type.name]
    const of = depth < 5 ? tracer.meanings.of({ type, module }) : undefined
    const found = of?.is === 'defined' && wayOf(tracer, of.code, of.module, depth + 1)
    if (found) return found
  }
  return undefined
}

const isSimple = (type: Type | undefined): boolean =>
  type?.is === 'named' && /^(?:string|int|long|short|bool|decimal|double|Guid|DateTime)$/.test(type.name)

export function dynamicServiceOf(tracer: Tracing, code: TypeCode, module: Module) {
  const way = wayOf(tracer, code, module)
  if (!way) return undefined
  const marks = new Marks(tracer, module, code)
  const area = plainTextOf(marks.named(marks.find(code, 'DynamicApi', 'DynamicWebApi'), way.area))
  const name = code.name.replace(way.ending, '')
  const written = (name: string) => way.written(name, tracer)

  const addressOf = (method: FunctionCode) => {
    const said = method.marks.find((one) => Object.hasOwn(verbs, one.name))
    const [, start = ''] = /^([A-Z][a-z]*)/.exec(method.name) ?? []
    // A verb mark goes before the first word of the name, and a word that the table lacks means
    // POST.
    const verb = said ? verbs[said.name]! : (way.first[start] ?? 'POST')
    const template = said && marks.text(said, 'template')
    // A template replaces the method's name and parameters altogether.
    if (template) return { verb, path: joinPaths('/', template) }
    const own = plainTextOf(marks.named(marks.find(method, 'ApiDescriptionSettings'), 'Name'))
    const plain = method.name.replace(/Async$/, '')
    // Where the verb word is dropped, `GetUserAsync` gives `User` and `GetAsync` gives an empty
    // text, which is filtered out below.
    const action = own ?? (way.keepsFirst || !way.first[start] ? plain : plain.slice(start.length))
    // By default `GetById(int id)` ends as `/by-id/{id}`. A parameter marked `FromQuery` or
    // `FromBody` is left out, one marked `FromRoute` stays.
    const parameters = way.hasParameters
      ? method.parameters.filter(
          (one) => isSimple(one.type) && !one.marks.some(({ name }) => /^From(?!Route)/.test(name)),
        )
      : []
    const parts = [action && written(action), ...parameters.map((one) => `{${one.name}}`)].filter(Boolean)
    // Each part brings its own slash, so the path is empty when no part is left.
    return { verb, path: parts.map((one) => `/${one}`).join('') }
  }
  return {
    name,
    start: ['/api', area, written(name)].filter(Boolean).join('/'),
    addressOf,
    isHidden: (marks: FunctionCode['marks']) =>
      marks.some((one) => /^Non(?:Dynamic\w*|Action)$/.test(one.name)),
    inherited: [],
  }
}
