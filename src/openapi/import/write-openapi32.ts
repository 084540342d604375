import { DEFAULT_SCHEMA, dump, Type } from 'js-yaml'
import type { OpenApiDocument } from '../document'
import { upgradeWithGroups } from '../reading/upgrade-with-groups'
import { readNotation } from '../text/notation'

/**
 * The YAML text of a document of any version, upgraded to OpenAPI 3.2.
 *
 * @param source the document, or its text
 * @param text where its numbers come from: JavaScript can't hold 9223372036854775807
 */
export async function writeOpenApi32(
  source: unknown,
  text: string,
  change = (document: OpenApiDocument) => document,
): Promise<string> {
  const document = change(await upgradeWithGroups(source))
  return dump(document, {
    schema: schemaWithDigits(readNotation(text).digitsOf),
    lineWidth: -1,
    noRefs: true,
  })
}

/** Writes whole numbers with the digits that they had. */
export const schemaWithDigits = (digitsOf: (number: number) => string) =>
  DEFAULT_SCHEMA.extend({
    implicit: [
      new Type('tag:yaml.org,2002:int', {
        kind: 'scalar',
        // Texts that look like numbers get quotes.
        resolve: (value) =>
          typeof value === 'string' && /^[-+]?(?:0b[01_]+|0x[\da-f_]+|0o[0-7_]+|\d[\d_]*)$/i.test(value),
        predicate: (value) => Number.isInteger(value) && !Object.is(value, -0),
        represent: (value) => digitsOf(value as unknown as number),
      }),
    ],
  })
