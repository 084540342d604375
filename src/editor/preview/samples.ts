/**
 * Holds the texts that the preview page shows, and the schema for its request bodies. The pet
 * store exists in two states, the second derived from the first, so that the diff scenes have
 * something to compare. The JSON and YAML orders are both checked against the one order schema.
 * All of them are plain strings; no script or query in here is run.
 */
export const petStore = `openapi: 3.1.0
info:
  title: Pet store # shown in the header
  version: 1.0.0
  description: |
    Everything about **pets**.

      returns: null
    A line of the description.
servers:
  - url: https://pets.example/v1
tags:
  - name: pets
paths:
  /pets:
    get:
      operationId: listPets
      summary: List all pets
      tags: [pets]
      parameters:
        - name: limit
          in: query
          required: false
          schema:
            type: integer
            maximum: 100
      responses:
        "200":
          description: A page of pets
          content:
            application/json:
              schema:
                type: array
                items:
                  $ref: "#/components/schemas/Pet"
  /pets/{petId}:
    get:
      operationId: getPet
      parameters:
        - name: petId
          in: path
          required: true
          schema: { type: string, format: uuid }
      responses:
        "200":
          description: One pet
        "404":
          description: No such pet
components:
  schemas:
    Pet:
      type: object
      required: [id, name]
      properties:
        id:
          type: integer
          format: int64
          maximum: 9223372036854775807
        name:
          type: string
        adopted:
          type: boolean
          default: false
`

/**
 * Three differences: the limit goes from 100 to 200 and gains a default, the 404 gets another
 * description, and the property adopted is gone. Each replace needs its text with the exact
 * indentation and changes only the first match. Without a match it silently returns the text as it
 * was, so a change to the lines above has to be repeated here.
 */
export const changedPetStore = petStore
  .replace('            maximum: 100\n', '            maximum: 200\n            default: 20\n')
  .replace('          description: No such pet\n', '          description: There is no pet with this id\n')
  .replace('        adopted:\n          type: boolean\n          default: false\n', '')

/**
 * Unknown properties are refused only at the top level; the customer and the items accept them.
 */
export const orderSchema = {
  type: 'object',
  title: 'Order',
  required: ['id', 'status', 'customer'],
  additionalProperties: false,
  properties: {
    id: { type: 'integer', description: 'Given by the shop.' },
    status: { enum: ['open', 'paid', 'shipped'], description: 'How far the order has come.' },
    customer: {
      type: 'object',
      required: ['name', 'email'],
      properties: { name: { type: 'string' }, email: { type: 'string', format: 'email' } },
    },
    items: {
      type: 'array',
      items: {
        type: 'object',
        required: ['sku'],
        properties: { sku: { type: 'string' }, quantity: { type: 'integer', minimum: 1, default: 1 } },
      },
    },
    express: { type: 'boolean', default: false },
    note: { type: 'string', deprecated: true },
  },
}

/**
 * Breaks the schema three times: "payed" is not among the statuses, the required customer is
 * missing, and a quantity of 0 lies below the minimum of 1.
 */
export const order = `{
  "id": 4711,
  "status": "payed",
  "items": [
    { "sku": "A-100", "quantity": 2 },
    { "sku": "B-200", "quantity": 0 }
  ]
}
`

/**
 * Meets the schema: all required properties are there, and the quantity of 2 is in range.
 */
export const orderYaml = `id: 4711
status: open
customer:
  name: Ada
  email: ada@example.com
items:
  - sku: A-100
    quantity: 2
`

export const script = `const data = pm.response.json();

pm.test("Status code is 200", function () {
  pm.response.to.have.status(200);
});

pm.environment.set("petId", data.id);
`

/**
 * The \n in the second one are real line breaks, so it is inserted as three lines.
 */
export const snippets = [
  'console.log("message");',
  'pm.test("Response has id", function () {\n  pm.expect(pm.response.json().id).to.exist;\n});',
]

/**
 * Uses the fragment PetFields without defining it, so this text is for display and could not be
 * executed alone.
 */
export const graphql = `query Pets($first: Int = 10) {
  pets(first: $first) @include(if: true) {
    ...PetFields # shared
    owner { name }
  }
}
`

export const sql = `SELECT name, COUNT(*) AS orders
FROM customers
WHERE created_at > '2026-01-01' -- this year
GROUP BY name;
`
