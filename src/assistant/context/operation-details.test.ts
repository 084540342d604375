import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import { endpointsFor } from '../../openapi/inventory/question-digest'
import { parseSpecCached } from '../../openapi/parse-spec'
import { operationDetails } from './operation-details'

const json = (schema: object) => ({ 'application/json': { schema } })
const order = { $ref: '#/components/schemas/Order' }

test('whoever is to call operations gets to know their fields, statuses and sign-in', () => {
  const shop = {
    paths: {
      '/orders': {
        post: {
          security: [{ shopKey: [] }],
          requestBody: { content: json(order) },
          responses: {
            201: { description: 'Placed', content: json(order) },
            409: { description: 'Sold out' },
          },
        },
      },
    },
    components: {
      securitySchemes: { shopKey: { type: 'apiKey', in: 'header', name: 'Shop-Key' } },
      schemas: {
        Order: {
          required: ['lines'],
          properties: { lines: { type: 'array', items: { $ref: '#/components/schemas/Line' } } },
        },
        Line: { properties: { quantity: { type: 'integer' } } },
      },
    },
  } as unknown as OpenApiDocument
  expect(operationDetails(shop, ['PUT /orders', 'POST /orders'])).toBe(`# POST /orders
Answers: 201, 409
## Authentication
- API key \`shopKey\` (header: Shop-Key)
## Request body
- \`application/json\`: object
  - \`lines\` Line[] · **required**
## Responses
- \`201\`
  - \`application/json\`: Order

### Line
- \`quantity\` integer

### Order
- \`lines\` Line[] · **required**`)
})

test('of a large document they tell what the goal is about, and no more than fits', () => {
  const folder = join(import.meta.dirname, '../../../node_modules/@octokit/openapi/generated')
  const document = parseSpecCached(readFileSync(join(folder, 'api.github.com.json'), 'utf8'))
  const concerned = endpointsFor(buildApiInventory(document)!, 'Create an issue and comment on it')
  const details = operationDetails(
    document as OpenApiDocument,
    concerned.map(({ id }) => id),
  )
  expect(details).toContain('# POST /repos/{owner}/{repo}/issues\n')
  expect(details).toContain('# POST /repos/{owner}/{repo}/issues/{issue_number}/comments\n')
  expect(details.length).toBeLessThan(30_000)
})
