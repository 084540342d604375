import { type FunctionCode, nothing, returnedIn, type Statement, type TypeCode } from '../code'
import { documented } from './php-docs'

// What a class of PHP says of its fields beside declaring them, and variables that functions share.

/** `function () use (&$role) { $role = … }` puts it into the variable around it. */
export const sharing = (body: readonly Statement[], names: readonly string[]): Statement[] =>
  body.map((one): Statement => {
    if (one.is === 'let' && typeof one.to === 'string' && names.includes(one.to))
      return { is: 'set', to: { is: 'name', name: one.to }, value: one.value ?? nothing }
    if (one.is === 'block' || one.is === 'each') return { ...one, body: sharing(one.body, names) }
    if (one.is !== 'ways') return one
    return { ...one, ways: one.ways.map((way) => ({ ...way, body: sharing(way.body, names) })) }
  })

/**
 * `$this->orders = $orders` in a constructor: what is injected there says the type of a property that tells none, and
 * more of one that stands in a class above.
 */
export function noteInjected({ fields, methods }: TypeCode): void {
  const maker = methods.find(({ name }) => name === 'constructor')
  for (const { type, name } of maker?.parameters ?? []) {
    const isClass = type?.is === 'named' && /(?:^|\\)[A-Z]\w*$/.test(type.name)
    for (const one of isClass ? maker!.body : []) {
      if (one.is !== 'set' || one.to.is !== 'member' || one.value.is !== 'name' || one.value.name !== name)
        continue
      const { of, name: property } = one.to
      if (of.is !== 'name' || of.name !== 'this') continue
      const own = fields.find((field) => field.name === property)
      if (own) own.type ??= type
      else fields.push({ name: property, type, hidden: true, marks: [] })
    }
  }
}

/** What the comment of a function says of its lists. */
export function withDocumented(code: FunctionCode, comment: string | undefined): FunctionCode {
  const told = documented(code.returns, comment, '@return')
  const isVoid = told?.is === 'named' && told.name === 'void'
  // `@return void` above a function that returns something all the same
  const isNothing = isVoid && !returnedIn(code.body).some(Boolean)
  return {
    ...code,
    ...(isNothing && { returns: told }),
    ...(told && told !== code.returns && !isVoid && { told }),
    parameters: code.parameters.map((one) => {
      const said = documented(one.type, comment, `@param $${one.name}`)
      return { ...one, ...(said && said !== one.type && { told: said }) }
    }),
  }
}
