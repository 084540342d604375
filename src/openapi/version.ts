import { isRecord } from '../base/record'

export const OPENAPI_VERSIONS = ['2.0', '3.0', '3.1', '3.2'] as const
export type OpenApiVersion = (typeof OPENAPI_VERSIONS)[number]

/** The version that a parsed document declares: "3.1.1" counts as 3.1, the number 3.1 as nothing. */
export function detectVersion(document: unknown): OpenApiVersion | undefined {
  if (!isRecord(document)) return undefined
  return OPENAPI_VERSIONS.find((version) => {
    const declared = version === '2.0' ? document.swagger : document.openapi
    return typeof declared === 'string' && declared.split('.').slice(0, 2).join('.') === version
  })
}

const versionLine = /^(?:[ \t{]*")?(openapi|swagger)"?[ \t]*:[ \t]*["']?(2\.0|3\.[012])(?=[.'"\s]|$)/m

/** The same of a text that nobody has read yet: its beginning is enough. */
export function versionInText(text: string): OpenApiVersion | undefined {
  const [, name, version] = versionLine.exec(text) ?? []
  return (name === 'swagger') === (version === '2.0') ? (version as OpenApiVersion) : undefined
}
