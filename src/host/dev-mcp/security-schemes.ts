import type { OpenApiDocument } from '../../openapi/document'
import { keyPlaces } from '../../openapi/reading/sign-in'

/** Where a document of its version describes the ways to sign in. */
export const securityKeys = ({ swagger }: OpenApiDocument): string[] =>
  swagger ? ['securityDefinitions'] : ['components', 'securitySchemes']

const always = new Set(['header authorization', 'header proxy-authorization', 'header cookie'])

/** Whether what a request carries there tells who sends it, whatever it is called. */
export function signsIn(document: OpenApiDocument): (place: string, name: string) => boolean {
  const known = new Set([...always, ...keyPlaces(document)])
  return (place, name) => known.has(`${place} ${name.toLowerCase()}`)
}
