import { describe, expect, test } from 'vitest'
import { validateOpenApiDocument } from './validate-document'

const issuesOf = async (input: unknown) =>
  (await validateOpenApiDocument(input)).errors.map(({ path, message }) =>
    path === undefined ? message : `${Array.isArray(path) ? path.join(' ') : path}: ${message}`,
  )

const head = (version: string) => `openapi: ${version}\ninfo: {title: T, version: 1.0.0}\n`

const noHint =
  'OpenAPI component names must match "^[a-zA-Z0-9._-]+$". Rename the component and update its references; percent-encoding alone does not fix the component name.'

describe('says what is wrong with', () => {
  test.each<[what: string, text: string, issues: string[]]>([
    ['nothing', '', ["Can't find JSON, YAML or filename in data."]],
    ['a scalar', 'hello', ["Can't find JSON, YAML or filename in data."]],
    ['a text that is no YAML', 'a: b\n c: d', ['bad indentation of a mapping entry (2:3)']],
    [
      'a version that is a number',
      'openapi: 3.1\ninfo: {title: T}\npaths: {}',
      ["Can't find supported Swagger/OpenAPI version in the provided document, version must be a string."],
    ],
    [
      'a missing and a misspelt member',
      `${head('3.1.0')}pahts: {}\npaths: {/a: {get: {responses: {200: {}}}}}`,
      [
        "/paths/~1a/get/responses/200: must have required property 'description'",
        ': Property pahts is not expected to be here',
      ],
    ],
    [
      'a value that is not among the allowed ones',
      'swagger: "2.0"\ninfo: {title: T, version: "1"}\nschemes: [ftp]\npaths: {}',
      ['/schemes/0: must be equal to one of the allowed values: http, https, ws, wss'],
    ],
    [
      'a component name with a space',
      `${head('3.1.0')}components: {responses: {Not found: {description: x}}}`,
      [
        '/components/responses: Property "Not found" must match pattern ^[a-zA-Z0-9._-]+$',
        '/components/responses: propertyNames property name must be valid',
      ],
    ],
    [
      'a reference to such a component',
      `${head('3.1.0')}paths: {/a: {get: {responses: {404: {$ref: "#/components/responses/Not found"}}}}}`,
      [
        `/paths/~1a/get/responses/404/$ref: $ref "#/components/responses/Not found" contains whitespace. Remove it or percent-encode it (for example, use "%20" for a space). ${noHint}`,
      ],
    ],
    [
      'references that lead nowhere, each once',
      `${head('3.1.0')}components: {schemas: {A: {anyOf: [{$ref: "#/components/schemas/B"}, {$ref: "#/components/schemas/B"}, {$ref: other.yaml#/A}, {$ref: 5}]}, Loop: {$ref: "#/components/schemas/Loop"}}}`,
      [
        "Can't resolve reference: #/components/schemas/B",
        "Can't resolve external reference: other.yaml",
        "Can't resolve reference: 5",
        "Can't resolve reference to itself: #/components/schemas/Loop",
      ],
    ],
    [
      'path parameters that the path lacks, and the other way round',
      `${head('3.1.0')}
x-ok: &ok {default: {description: x}}
paths:
  /users/{id}/{rest+}:
    parameters: [{$ref: '#/components/parameters/Rest'}, {name: x, in: path, required: true, schema: {}}]
    get: {responses: *ok}
    put: {parameters: [{name: id, in: path, required: true, schema: {}}], responses: *ok}
components: {parameters: {Rest: {name: rest, in: path, required: true, schema: {}}}}`,
      [
        'paths /users/{id}/{rest+} parameters 1 name: Path parameter "x" must have the corresponding {x} segment in the "/users/{id}/{rest+}" path',
        'paths /users/{id}/{rest+} get: Declared path parameter "id" needs to be defined as a path parameter at either the path or operation level',
      ],
    ],
    [
      'lists in cookies, for which 3.2 has a style of its own',
      `${head('3.2.0')}
paths:
  /a:
    additionalOperations:
      COPY:
        parameters:
          - {name: ids, in: cookie, explode: false, schema: {$ref: '#/components/schemas/Ids'}}
          - {name: id, in: cookie, explode: false, schema: {type: string}}
        responses: {default: {description: x}}
components: {schemas: {Ids: {oneOf: [{type: string}, {type: [array, 'null']}]}}}`,
      [
        'paths /a additionalOperations COPY parameters 0 explode: Cookie parameter "ids" cannot serialize an array or object with style: form and explode: false because comma-separated cookie values are invalid. Use style: cookie with explode: true.',
      ],
    ],
  ])('%s', async (_, text, issues) => {
    expect(await issuesOf(text)).toEqual(issues)
  })
})

test('a member named "$ref" is no reference where it is data or a name', async () => {
  const text = `${head('3.1.0')}
components:
  schemas:
    A:
      properties: {$ref: {type: string}, b: {default: {$ref: '#/x'}, examples: [{$ref: '#/x'}], x-a: {$ref: '#/x'}}}
      discriminator: {propertyName: b, mapping: {$ref: '#/x'}}
  examples:
    B: {value: {$ref: '#/x'}}`
  expect(await issuesOf(text)).toEqual([])
})

test.each([
  ['', '0.1.0'],
  ['version: 1.0 # soon 1.1', '1.0'],
  ['version: 2024-05-01', '2024-05-01'],
])('the text "%s" gives the version "%s"', async (member, version) => {
  const { valid, specification } = await validateOpenApiDocument(
    `openapi: 3.2.0\ninfo:\n  title: T\n  ${member}\npaths: {}`,
  )
  expect({ valid, info: specification?.info }).toEqual({ valid: true, info: { title: 'T', version } })
})
