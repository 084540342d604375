import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { buildDocument } from '../../codescan/model/build-document'
import type { ScanProject } from '../../codescan/model/records'
import type { Parameter } from '../../openapi/document'

const isEmpty = (one: JsonObject) => Object.keys(one).length === 0

const marks: Record<string, string> = { path: '', query: '?', header: '#', cookie: '@' }

/**
 * What a scan has found, one line for each operation: what it asks for, its body, its answers, and what is open.
 * `PUT /books/{id} id:integer ?dry:boolean bearerAuth {title:string, pages?:integer} 200:{id:integer} 404`
 */
export function brief(project: ScanProject): string[] {
  const { components } = buildDocument(project)
  const schemas = recordOf(components?.schemas)
  const write = (schema: unknown): string => schemaText(schema, schemas, 'writeOnly')
  const parameter = ({ name, in: place, required, schema }: Parameter) => {
    const type = write(schema)
    const mark = place === 'path' || required ? '' : '?'
    return place === 'path' && type === 'string' ? [] : [`${marks[place!]}${name}${mark}:${type}`]
  }
  return project.operations
    .map(({ method, path, parameters, requestBody, responses, security, gaps }) =>
      [
        `${method} ${path}`,
        ...parameters.flatMap(parameter).sort(),
        ...listOf(security).flatMap((one) =>
          isRecord(one) && isEmpty(one) ? 'or-none' : Object.keys(recordOf(one)).join('+'),
        ),
        ...(requestBody?.content.slice(0, 1).map(({ schema }) => schemaText(schema, schemas, 'readOnly')) ??
          []),
        ...responses.map(({ statusCode, content }) =>
          content?.[0] ? `${statusCode}:${write(content[0].schema ?? content[0].itemSchema)}` : statusCode,
        ),
        ...(gaps.length > 0 ? [`(${gaps.join(', ')})`] : []),
      ].join(' '),
    )
    .sort()
}

/** What each of those has that ASP.NET and Spring tell of errors with. */
const ofProblem = ['type', 'title', 'status', 'detail', 'instance']

/** @param apart what marks fields that aren't sent in this direction */
function schemaText(
  schema: unknown,
  all: JsonObject,
  apart: 'readOnly' | 'writeOnly',
  within: readonly string[] = [],
): string {
  if (!isRecord(schema)) return 'any'
  const part = (one: unknown) => schemaText(one, all, apart, within)
  if (typeof schema.$ref === 'string') {
    const name = schema.$ref.split('/').at(-1)!
    // What holds others that hold others is called by its name: all of them would fill books.
    const isCalled = within.includes(name) || within.length > 4
    return isCalled ? name : schemaText(all[name], all, apart, [...within, name])
  }
  if (schema.enum) return listOf(schema.enum).map(String).join('|')
  if (schema.const !== undefined) return String(schema.const)
  if (schema.allOf) {
    const { allOf, ...own } = schema
    return [...listOf(allOf), ...(own.properties ? [own] : [])].map(part).join(' & ')
  }
  const choices = listOf(schema.anyOf ?? schema.oneOf)
  if (choices.length > 0) return choices.map(part).join('|')
  if (Array.isArray(schema.type)) {
    const [type] = schema.type.filter((one) => one !== 'null')
    return `${part({ ...schema, type })}|null`
  }
  if (schema.type === 'array') return `[${part(schema.items)}]`
  // What others have described may leave out that it is an object.
  if (schema.type !== 'object' && (schema.type || !schema.properties)) return String(schema.type ?? 'any')
  const required = listOf(schema.required)
  const properties = recordOf(schema.properties)
  const isProblem = ofProblem.every((name) => name in properties)
  const fields = Object.entries(properties).flatMap(([name, one]) =>
    recordOf(one)[apart] || (isProblem && ofProblem.includes(name))
      ? []
      : [`${name}${required.includes(name) ? '' : '?'}:${part(one)}`],
  )
  const rest = schema.additionalProperties ? [`*:${part(schema.additionalProperties)}`] : []
  const own = `{${[...fields, ...rest].join(', ')}}`
  if (isProblem) return own === '{}' ? 'problem' : `problem & ${own}`
  return own
}
