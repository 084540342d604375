import type { PlanCardStep } from '../../scenario/model/cards/plan-card'
import type { CardOf, CardType } from '../model/cards'
import type { ChatMessage } from '../model/chat-session'

const signingScript = `const body = pm.variables.replaceIn(pm.request.body.raw)
const key = pm.environment.get("token")
pm.request.headers.upsert({ key: "X-Signature", value: CryptoJS.HmacSHA256(body, key).toString() })`
const checkingScript = 'pm.test("has an id", () => pm.expect(pm.response.json()).to.have.property("id"))'

const outcome = {
  name: 'A customer orders a pet',
  status: 'failed' as const,
  summary: { total: 12, passed: 9, failed: 2, errors: 0, skipped: 1, passRate: 75, durationMs: 1234 },
}

const cards: { [Type in CardType]: CardOf<Type>[] } = {
  patch: [
    {
      type: 'patch',
      cardId: 'patch-1',
      summary: 'Add orders with their items, and a way to cancel one',
      ops: [
        { op: 'add', path: ['paths', '/orders'], value: { get: {}, post: {} } },
        { op: 'add', path: ['paths', '/orders/{orderId}'], value: { delete: {} } },
        { op: 'add', path: ['components', 'schemas', 'Order'], value: {} },
        { op: 'remove', path: ['components', 'schemas', 'Basket'] },
      ],
      affects: { paths: [], resources: [] },
      mended: ['Response 201 was given a description.', 'Parameter "orderId" was added.'],
      status: 'pending',
    },
    {
      type: 'patch',
      cardId: 'patch-2',
      summary: 'Name the error responses',
      ops: [{ op: 'add', path: ['components', 'schemas', 'Problem'], value: {} }],
      affects: { paths: [], resources: [] },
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
  sql: [
    {
      type: 'sql',
      cardId: 'sql-1',
      title: 'SQL · MySQL',
      dialect: 'mysql',
      sql: 'CREATE TABLE IF NOT EXISTS pets (\n  id BIGINT PRIMARY KEY,\n  name VARCHAR(255) NOT NULL\n);',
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
        ref: `${method} ${path}`,
        method,
        path,
        summary,
        protocol,
        secured,
        tags: [],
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
  'data-form': [false, true].map((submitted) => ({
    type: 'data-form',
    cardId: `form-${submitted}`,
    fields: [
      {
        name: 'password',
        label: 'Password',
        kind: 'secret',
        required: true,
        placeholder: '{{password}}',
        usedAt: { step: 1, location: 'body' },
      },
      { name: 'count', label: 'Count', kind: 'number', required: true },
      { name: 'isGift', label: 'Is a gift', kind: 'boolean', usedAt: { step: 2, location: 'body' } },
    ],
    ...(submitted && { submitted }),
  })),
  'data-table': [
    {
      type: 'data-table',
      cardId: 'table-1',
      title: 'Customers',
      ref: 'POST /customers',
      columns: [{ key: 'name' }, { key: 'age', type: 'integer' }, { key: 'vip', label: 'VIP' }],
      rows: Array.from({ length: 24 }, (_, index) => [`Ana ${index}`, 20 + index, index % 3 ? null : true]),
    },
  ],
  'scenario-plan': [
    {
      type: 'scenario-plan',
      cardId: 'plan-1',
      name: 'A customer orders a pet',
      description: 'Signs in, orders a pet and reads the order back.',
      stopOnFailure: true,
      steps: [
        planStep(0, 'POST /login', 'Sign in', {
          extracts: [{ name: 'token', from: 'body', path: '$.token' }],
          consumes: ['email', 'password'],
        }),
        planStep(1, 'POST /orders', 'Order a pet', {
          extracts: [{ name: 'orderId', from: 'body', path: '$.id' }],
          consumes: ['token'],
          dataRows: 3,
        }),
        planStep(2, 'GET /prices', 'Prices as they change', { protocol: 'sse', skip: true }),
      ],
      dataRows: 4,
      dataColumns: ['email', 'pet'],
      dataNeeded: [{ name: 'password', label: 'Password', kind: 'secret', location: 'body' }],
      unknownRefs: ['GET /gone'],
      unused: ['orderId'],
      dataReady: false,
      ready: false,
      raw: {
        name: '',
        steps: [
          { ref: 'POST /login' },
          { ref: 'POST /orders', request: { scripts: { preRequest: signingScript, test: checkingScript } } },
        ],
      },
      stale: true,
    },
  ],
  'scenario-run': (['running', 'failed'] as const).map((phase) => ({
    type: 'scenario-run',
    cardId: `run-${phase}`,
    planCardId: 'plan-1',
    name: 'A customer orders a pet',
    phase,
    steps: [
      { index: 0, ref: 'POST /login', status: 'passed', durationMs: 35 },
      {
        index: 1,
        ref: 'POST /orders',
        status: phase,
        totalIterations: 12,
        completedIterations: 5,
        failedIterations: phase === 'failed' ? 2 : 0,
        ...(phase === 'failed' && { error: 'The answer has no $.id for the variable "orderId".' }),
      },
      { index: 2, ref: 'GET /orders/{orderId}', status: 'pending' },
    ],
    logs: [
      { id: 0, level: 'info', text: 'RUNS  A customer orders a pet · 4 data runs' },
      { id: 1, level: 'dim', text: '  ▸ POST /login' },
      { id: 2, level: 'pass', text: '  ✓ POST /login  (200) 35ms' },
      { id: 3, level: 'fail', text: '      ✕ Status is 201 — Expected 201, got 500.' },
      { id: 4, level: 'warn', text: '  ○ GET /orders/{orderId}  skipped — Stopped after failed step 2' },
    ],
    scenarioIterations: 4,
  })),
  'scenario-report': [
    {
      type: 'scenario-report',
      cardId: 'report-1',
      runCardId: 'run-failed',
      ...outcome,
      steps: [
        { index: 0, ref: 'POST /login', name: '', status: 'passed', assertions: 4, assertionsFailed: 0 },
        {
          index: 1,
          ref: 'POST /orders',
          name: '',
          status: 'failed',
          totalIterations: 4,
          assertions: 8,
          assertionsFailed: 2,
        },
        { index: 2, ref: 'POST /payments', name: '', status: 'refused', assertions: 1, assertionsFailed: 0 },
        { index: 3, ref: 'GET /bill', name: '', status: 'unchecked', assertions: 1, assertionsFailed: 0 },
      ],
      report: { ...outcome, variables: {}, steps: [] },
    },
  ],
  'scenario-fix': [
    {
      type: 'scenario-fix',
      cardId: 'fix-1',
      summary: 'Send the quantity as a number',
      instruction: 'In step 2, change the body so that "quantity" is the number 1 and not the text "1".',
    },
  ],
}

function planStep(index: number, ref: string, name: string, more: Partial<PlanCardStep>): PlanCardStep {
  const [method = '', path = ''] = ref.split(' ')
  const known = { index, ref, method, path, name, protocol: 'http', assertions: 2, skip: false }
  return { ...known, extracts: [], consumes: [], ...more }
}

const start = new Date(2025, 0, 31, 9, 0).getTime()
let count = 0
const message = (
  role: ChatMessage['role'],
  content: string,
  more: Partial<ChatMessage> = {},
): ChatMessage => ({
  id: `message-${count}`,
  role,
  content,
  timestamp: start + count++ * 47_000,
  ...more,
})

/** One message for each type of card. */
export const everyCard = (): ChatMessage[] => [
  message('assistant', '', { cards: cards.capability }),
  message('user', 'The shop needs orders. A customer can cancel one until it ships.'),
  message(
    'assistant',
    'I would add POST /orders and DELETE /orders/{orderId}. Orders keep their own prices, so that a later change of GET /pets does not touch them.',
    { cards: [...cards['tool-trace'], ...cards.patch] },
  ),
  message('assistant', 'Before I go on:', { cards: cards.question }),
  message('user', '宠物被卖掉之后，订单应该保留价格。', {
    quote: { kind: 'endpoint', target: 'POST /orders', title: 'POST /orders' },
  }),
  message('assistant', 'Done. This is what has changed.', {
    cards: [...cards.summary, ...cards.validation, ...cards.action],
  }),
  message('system', 'The document was reloaded from the disk.'),
  message('user', 'Show me the operations, and how to call one from Python.'),
  message('assistant', '', {
    cards: [...cards['operation-list'], ...cards['client-code'], ...cards['official-link']],
  }),
  message('user', 'Test that a customer can order.'),
  message('assistant', 'I prepared an ordered scenario.', {
    cards: [
      ...cards['scenario-plan'],
      ...cards['data-form'],
      ...cards['data-table'],
      ...cards['scenario-run'],
      ...cards['scenario-report'],
      ...cards['scenario-fix'],
    ],
  }),
  message('user', 'Remove the staging environment.'),
  message('assistant', '', { cards: cards['tool-confirm'] }),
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
