import type { CardType } from '../cards/card-actions'
import type { CardOf } from '../model/cards'
import type { ChatCard, ChatMessage } from '../model/chat-session'

const cards: { [Type in CardType]: CardOf<Type>[] } = {
  patch: [
    {
      type: 'patch',
      cardId: 'patch-1',
      summary: 'Add orders with their items, and a way to cancel one',
      ops: [],
      affects: { paths: ['/orders'], resources: ['/orders', '/orders/{orderId}', 'Order', 'OrderItem'] },
      status: 'pending',
    },
    {
      type: 'patch',
      cardId: 'patch-2',
      summary: 'Name the error responses',
      ops: [],
      affects: { paths: [], resources: ['Problem'] },
      status: 'applied',
    },
    {
      type: 'patch',
      cardId: 'patch-3',
      summary: 'Sort pets by age',
      ops: [],
      affects: { paths: [], resources: [] },
      status: 'superseded',
      note: 'Another applied change has replaced the list that this one sorts.',
    },
  ],
  question: [
    {
      type: 'question',
      cardId: 'question-1',
      question: 'Which of these should an order keep when its pet is sold?',
      options: ['Its price', 'The name of the pet', 'Nothing at all'].map((label) => ({
        label,
        value: label,
      })),
      multiSelect: true,
    },
    {
      type: 'question',
      cardId: 'question-2',
      question: 'How do clients sign in?',
      options: ['API key', 'OAuth 2.0', 'Not yet'].map((label) => ({ label, value: label })),
      answered: true,
      answer: 'OAuth 2.0',
    },
  ],
  summary: [
    {
      type: 'summary',
      ops: [],
      items: [
        { action: 'add', target: 'POST /orders/{orderId}/cancel' },
        { action: 'modify', target: 'components.schemas.Pet.properties.status' },
        { action: 'delete', target: 'GET /store/inventory' },
      ],
    },
  ],
  validation: [
    {
      type: 'validation',
      checks: [
        { status: 'pass', message: 'Every operation has a success response.' },
        { status: 'warn', message: 'Two operations describe no error.' },
        { status: 'error', message: 'The schema of Order refers to itself.' },
      ],
    },
  ],
  action: [
    {
      type: 'action',
      title: 'API design complete',
      description: '7 endpoints are ready. Continue with:',
      actions: [
        { label: 'Run scenario test', action: 'scenario.plan' },
        { label: 'Start mock server', route: '/mock' },
        { label: 'View documentation', route: '/docs' },
      ],
    },
  ],
  capability: [
    {
      type: 'capability',
      cardId: 'capability-1',
      greeting: 'Pet shop · 19 endpoints across 3 groups',
      subtitle: 'Pick a starting point, or just describe what you want in your own words.',
      groups: [
        {
          id: 'design',
          items: [
            {
              itemId: 'a',
              action: 'design.extend',
              title: 'Extend or refine the API',
              detail: 'Add operations, schemas, auth, or streaming',
              refs: [],
              recommended: true,
            },
            { itemId: 'b', action: 'design.yaml', title: 'Edit YAML directly', refs: [] },
          ],
        },
        {
          id: 'scenario',
          items: [
            {
              itemId: 'c',
              action: 'scenario.plan',
              title: 'Order a pet and cancel it',
              badge: '3 steps',
              refs: ['POST /store/order', 'GET /store/order/{orderId}', 'DELETE /store/order/{orderId}'],
            },
          ],
        },
      ],
      links: ['Website', 'Docs', 'GitHub', 'npm'].map((label) => ({
        label,
        href: `https://example.com/${label}`,
      })),
    },
  ],
  'official-link': [
    {
      type: 'official-link',
      cardId: 'link-1',
      url: 'https://example.com/docs/client/mock/',
      label: 'Korrindal documentation',
      description: 'How a mock server answers, and how to change what it says.',
    },
  ],
  'operation-list': [
    {
      type: 'operation-list',
      cardId: 'list-1',
      title: 'API operations',
      count: 150,
      truncated: 145,
      operations: [
        ['GET', '/pet/findByStatus', 'Finds pets by status', 'http', true],
        ['POST', '/pet/{petId}/uploadImage', 'Uploads a picture of a pet that is for sale', 'http', true],
        ['GET', '/prices', 'Prices as they change', 'sse', false],
        ['DELETE', '/store/order/{orderId}', '', 'http', false],
        ['POST', '/graphql', 'Everything else', 'graphql', false],
      ].map(([method, path, summary, protocol, secured]) => ({
        ...{ ref: `${method} ${path}`, method, path, summary, protocol, secured, tags: [] },
      })) as CardOf<'operation-list'>['operations'],
    },
  ],
  'tool-confirm': (['awaiting', 'applied', 'denied', 'error'] as const).map((status) => ({
    type: 'tool-confirm',
    cardId: `confirm-${status}`,
    confirmId: status,
    tool: 'env.remove',
    title: 'Delete environment',
    detail: 'Delete Staging and its environment variables',
    status,
    ...(status === 'error' && { error: 'This request has expired.' }),
  })),
  'tool-trace': [
    {
      type: 'tool-trace',
      cardId: 'trace-1',
      steps: [
        { label: 'Read spec overview', ok: true },
        { label: 'Read GET /pets/{petId}', ok: true },
        { label: 'List database connections', ok: false },
      ],
    },
  ],
  'client-code': [
    {
      type: 'client-code',
      cardId: 'code-1',
      ref: 'GET /pets/{petId}',
      language: 'python',
      client: 'requests',
      code: 'import requests\n\nurl = "https://api.example.com/pets/7"\nresponse = requests.get(url, timeout=10)\n\nprint(response.json())\n',
    },
  ],
}

const start = new Date(2025, 0, 31, 9, 0).getTime()
let count = 0
const message = (
  role: ChatMessage['role'],
  content: string,
  more: Partial<ChatMessage> = {},
): ChatMessage => ({
  ...{ id: `message-${count}`, role, content, timestamp: start + count++ * 47_000 },
  ...more,
})
const stored = (list: unknown[]) => list as ChatCard[]

/** One message for each type of card. */
export const everyCard = (): ChatMessage[] => [
  message('assistant', '', { cards: stored(cards.capability) }),
  message('user', 'The shop needs orders. A customer can cancel one until it ships.'),
  message(
    'assistant',
    'I would add POST /orders and DELETE /orders/{orderId}. Orders keep their own prices, so that a later change of GET /pets does not touch them.',
    { cards: stored([...cards['tool-trace'], ...cards.patch]) },
  ),
  message('assistant', 'Before I go on:', { cards: stored(cards.question) }),
  message('user', '宠物被卖掉之后，订单应该保留价格。', {
    quote: { kind: 'endpoint', target: 'POST /orders', title: 'POST /orders' },
  }),
  message('assistant', 'Done. This is what has changed.', {
    cards: stored([...cards.summary, ...cards.validation, ...cards.action]),
  }),
  message('system', 'The document was reloaded from the disk.'),
  message('user', 'Show me the operations, and how to call one from Python.'),
  message('assistant', '', {
    cards: stored([...cards['operation-list'], ...cards['client-code'], ...cards['official-link']]),
  }),
  message('user', 'Remove the staging environment.'),
  message('assistant', '', { cards: stored(cards['tool-confirm']) }),
  message('assistant', 'The last request failed: the model could not be reached.', {
    actions: [{ id: 'open-ai-settings', label: 'Account and built-in models' }],
  }),
]

/** As many as a conversation keeps, every other with a card. */
export const long = (): ChatMessage[] =>
  Array.from({ length: 25 }, everyCard)
    .flat()
    .map((each, index) => ({ ...each, id: `long-${index}` }))
    .slice(0, 300)
