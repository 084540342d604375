/**
 * Sample data with a document, shop, that references point into and a schema, order, that is
 * edited against it. Both share this one reference, and inside shop it closes a circle, as a User
 * has a friend who is a User again.
 */
const user = { $ref: '#/components/schemas/User' }

export const shop = {
  components: {
    schemas: {
      User: {
        type: 'object',
        description: 'Somebody with an account.',
        properties: {
          name: { type: 'string', description: 'As shown to others' },
          email: { type: 'string', format: 'email' },
          friend: user,
        },
        required: ['name', 'email'],
      },
      Money: {
        type: 'object',
        properties: { amount: { type: 'integer' }, currency: { type: 'string', enum: ['EUR', 'USD'] } },
      },
    },
  },
}

/**
 * Its fields cover different cases of the type column: note lists null beside string, so
 * declaredType yields string; payment has alternatives but no type of its own, so it yields
 * undefined; anything is a bare true instead of an object.
 */
export const order = {
  type: 'object',
  properties: {
    id: { type: 'string', format: 'uuid', description: 'Stays the same for ever' },
    status: { type: 'string', enum: ['open', 'paid', 'sent'], description: 'Where the order is on its way' },
    customer: user,
    note: { type: ['string', 'null'] },
    lines: {
      type: 'array',
      description: 'What was ordered',
      items: {
        type: 'object',
        properties: {
          product: { type: 'string' },
          quantity: { type: 'integer', minimum: 1 },
          price: { $ref: '#/components/schemas/Money' },
        },
        required: ['product', 'quantity'],
      },
    },
    payment: {
      oneOf: [
        { type: 'object', properties: { iban: { type: 'string' } } },
        { type: 'object', properties: { card: { type: 'string' } } },
      ],
      description: 'By transfer or by card',
    },
    anything: true,
  },
  required: ['id', 'lines'],
}
