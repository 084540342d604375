import type { Expression, FunctionCode, Statement, TypeCode } from '../code'

// Methods that tools or the language make for fields, and no file has.

/** `getName()` and `isOpen()` of Java are often made by tools, and those of a record by the language. */
export function getter({ fields, line }: TypeCode, name: string): FunctionCode | undefined {
  const own = name.replace(/^(?:get|is)(?=[A-Z])/, '')
  const field = fields.find((one) => one.name === own[0]?.toLowerCase() + own.slice(1) && !one.fixed)
  if (!field || own === name) return undefined
  return reader(name, field.name, line)
}

/** `setName(name)` gives its object back in some programs. */
export function setter({ fields, line }: TypeCode, name: string): FunctionCode | undefined {
  const own = name.replace(/^set(?=[A-Z])/, '')
  const field = fields.find((one) => one.name === own[0]?.toLowerCase() + own.slice(1) && !one.fixed)
  if (!field || own === name) return undefined
  const [self, value]: Expression[] = [
    { is: 'name', name: 'this' },
    { is: 'name', name: 'value' },
  ]
  const body: Statement[] = [
    { is: 'set', to: { is: 'member', of: self!, name: field.name }, value: value! },
    { is: 'return', value: self! },
  ]
  return { name, parameters: [{ name: 'value', marks: [] }], body, marks: [], line, lastLine: line }
}

/** A method that gives a field. */
export function reader(name: string, field: string, line: number): FunctionCode {
  const value: Expression = { is: 'member', of: { is: 'name', name: 'this' }, name: field }
  return { name, parameters: [], body: [{ is: 'return', value }], marks: [], line, lastLine: line }
}
