import { recordOf, textOf } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import { valueAt } from '../../openapi/json-pointer'
import { dereference } from '../../openapi/references/resolve-reference'

/** Where a document of its version describes the ways to sign in. */
export const securityKeys = ({ swagger }: OpenApiDocument): string[] =>
  swagger ? ['securityDefinitions'] : ['components', 'securitySchemes']

const always = new Set(['header authorization', 'header proxy-authorization', 'header cookie'])

/** Whether what a request carries there tells who sends it, whatever it is called. */
export function signsIn(document: OpenApiDocument): (place: string, name: string) => boolean {
  const keys = Object.values(recordOf(valueAt(document, securityKeys(document))))
    .map((written) => recordOf(dereference(written, document)))
    .map((scheme) => `${textOf(scheme.in)} ${textOf(scheme.name).toLowerCase()}`)
  const known = new Set([...always, ...keys])
  return (place, name) => known.has(`${place} ${name.toLowerCase()}`)
}
