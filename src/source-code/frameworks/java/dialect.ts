import type { JsonObject } from '../../../base/record'
import type { FunctionCode, Mark, Parameter, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Marks } from '../marks'
import type { Reading } from '../routes'
import type { Usual } from './json-habits'

// What differs between the frameworks of Java that have controllers.

export interface Argument {
  from: 'path' | 'query' | 'header' | 'cookie' | 'body' | 'form' | 'file' | 'fields' | 'nothing'
  name?: string | undefined
  /** Its name is a constant of a package. */
  isHidden?: boolean
  isOptional?: boolean
  /** Fields of an object that requests can't fill. */
  closed?: readonly string[]
}

/** What an annotation calls a parameter. */
export function nameIn(
  marks: Marks,
  mark: Mark | undefined,
  ...names: string[]
): Pick<Argument, 'name' | 'isHidden'> {
  const name = marks.text(mark, ...names)
  return { name, isHidden: name === undefined && marks.value(mark, ...names) !== undefined }
}

export interface Dialect {
  /** What is posted comes from a form on a page, though an address may have it as well. */
  isOfPages?: true
  /** Where a parameter of a method comes from. */
  argument(parameter: Parameter, marks: Marks, reading: Reading, schema: JsonObject): Argument
  /** The status of an answer that says none. */
  status(reading: Reading, code: FunctionCode, marks: Marks): string
  consumes(code: FunctionCode, type: TypeCode, marks: Marks): string | undefined
  produces(code: FunctionCode, type: TypeCode, marks: Marks): string | undefined
  /** How JSON is written, unless the program says something else. */
  usualJson?(tracer: Tracing, file: string): Usual
}
