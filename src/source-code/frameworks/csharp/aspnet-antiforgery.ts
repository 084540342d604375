import type { FunctionCode, Mark } from '../../code'
import { type Contract, formType } from '../../program/contract'
import type { Native } from '../../program/natives'
import { oneOf, outside, plainTextOf, texts, type Value } from '../../program/values'
import { each } from '../../types/basics'
import type { Reading } from '../routes'
import { isOlder } from './aspnet-json'
import { OfProgram } from './aspnet-programs'

// What changes something is refused without a token from one of the program's own pages, and the cookie that came with it.

interface Said {
  header: string
  /** Without a name of its own, it has one that ends in a hash of where the program runs. */
  cookie?: string
  /** `options.Filters.Add(new AutoValidateAntiforgeryTokenAttribute())` */
  isForAll?: true
  /** `app.UseAntiforgery()` looks at the forms that endpoints without controllers take. */
  isForForms?: true
}
const said = new OfProgram((): Said => ({ header: 'RequestVerificationToken' }))

const validates = /^(?:Auto)?ValidateAnti[fF]orgeryToken(?:Attribute)?$/

/** A filter before all controllers: that class, its type or one of it. */
export const noteForgeryFilter: Native = ({ tracer, args, types }) => {
  const one = oneOf(args[0])
  const typed = one.is === 'outside' ? one.types?.[0] : types[0]
  const type = typed?.type.is === 'named' ? typed.type.name : ''
  if ([one.is === 'outside' ? one.path.replace(/\(\)$/, '') : '', type].some((name) => validates.test(name)))
    said.now(tracer).isForAll = true
  return undefined
}

export const antiforgery: Record<string, Native> = {
  'any.UseAntiforgery': ({ tracer, self }) => {
    said.now(tracer).isForForms = true
    return self
  },
  // `await antiforgery.ValidateRequestAsync(context)`, in a handler
  ...each('any.ValidateRequestAsync IAntiforgery.ValidateRequestAsync', (({ tracer, module }) => {
    ask(tracer.contract, said.near(tracer, module))
    return undefined
  }) as Native),
  'any.AddAntiforgery': ({ tracer, args, module, self }) => {
    if (args[0]) tracer.call(args[0], [outside('AntiforgeryOptions')], module)
    return self
  },
  'AntiforgeryOptions.HeaderName=': ({ tracer, args }): Value | undefined => {
    const name = plainTextOf(args[0])
    if (name) said.now(tracer).header = name
    return undefined
  },
  'AntiforgeryOptions.Cookie.Name=': ({ tracer, args }): Value | undefined => {
    const name = plainTextOf(args[0])
    if (name) said.now(tracer).cookie = name
    return undefined
  },
}

/**
 * Pages send it in their forms as well; the header does for all.
 * @param isPage Razor Pages always want it
 */
export function noteForgery(
  { contract, tracer, route }: Reading,
  marks: readonly Mark[],
  isPage = false,
): void {
  const around = said.near(tracer, route.module)
  const own = marks.find(({ name }) => validates.test(name) || name === 'IgnoreAntiforgeryToken')
  const isAsked = own
    ? own.name !== 'IgnoreAntiforgeryToken'
    : isPage || around.some(({ isForAll }) => isForAll)
  // Above an action, that attribute means all methods.
  const isSafe =
    /^(?:GET|HEAD|OPTIONS|TRACE)$/.test(contract.method) &&
    (isPage || own?.name !== 'ValidateAntiForgeryToken')
  if (!isAsked || isSafe) return
  if (isOlder(route.module)) askInForm(contract)
  else ask(contract, around)
}

/** There, nothing but the form of a page holds it. */
function askInForm(contract: Contract): void {
  const hasParts = contract.bodyTypes.has('multipart/form-data')
  const name = '__RequestVerificationToken'
  const token = contract.bodyAs(hasParts ? 'multipart/form-data' : formType).get(name)
  for (const one of [token, contract.cookie.get(name)]) Object.assign(one, { schema: texts, required: true })
}

/** The same for an endpoint without a controller: what matters is that it takes a form. */
export function noteFormToken({ contract, tracer, route }: Reading, { parameters }: FunctionCode): void {
  const around = said.near(tracer, route.module)
  const takesForm = parameters.some(
    ({ marks, type }) =>
      marks.some(({ name }) => name === 'FromForm') || /"IFormFile/.test(JSON.stringify(type ?? '')),
  )
  if (takesForm && around[0]?.isForForms) ask(contract, around)
}

function ask(contract: Contract, [own]: readonly Said[]): void {
  const token = contract.header.get(own?.header ?? 'RequestVerificationToken')
  token.required = true
  token.schema = own?.cookie ? texts : { ...texts, description: ofCookie }
  if (own?.cookie) Object.assign(contract.cookie.get(own.cookie), { schema: texts, required: true })
}
const ofCookie = 'Counts only together with the cookie `.AspNetCore.Antiforgery.…` that came with it.'
