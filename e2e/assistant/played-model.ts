/*
 * Turns a chat request into the reply that a model would give at that point of the scripted
 * conversation. The last known sentence of the user yields a meaning, the meaning picks an entry
 * from a table of answers, and that entry becomes either JSON with cards or a tool call. One
 * player sends this as it is, one first refuses requests that are too long, and one refuses
 * functions and spoils certain answers in a fixed way. Nothing is remembered between requests, and
 * a request that lacks a needed fact makes the lookup throw.
 */
import { load } from 'js-yaml'
import type { ModelReply, ModelRequest, Player } from '../servers/model'
import { type Meaning, meaningOf } from './turns'

// Models that know what a sentence means and how an API is written. What there is, what waits and what was said they read
// in the request, as any other model has to.

type Body = ModelRequest['body']
interface Op {
  op: string
  path: string[] | string
  value?: unknown
}
interface Answer {
  message: string
  cards?: object[]
  tool?: { name: string; args: object }
}
type Item = Record<string, { summary?: string }>

const patch = (summary: string, ...ops: Op[]) => ({ type: 'patch', summary, ops })
const add = (path: string[], value: unknown): Op => ({ op: 'add', path, value })
const replace = (path: string[], value: unknown): Op => ({ op: 'replace', path, value })
const ok = (description = 'OK') => ({ 200: { description } })
/**
 * One object shared by the answers that have an id in their path, so nobody may write into it.
 */
const id = { name: 'id', in: 'path', required: true, schema: { type: 'string' } }

/**
 * A message without content counts as an empty text. The array is new each time, which lets find
 * reverse it without touching the request.
 */
const textsOf = ({ messages }: Body) => messages.map(({ content }) => content ?? '')
/** What the user has said last; the host asks in the same role. */
const saidIn = ({ messages }: Body): string =>
  messages.findLast(({ role, content }) => role === 'user' && meaningOf(content ?? ''))?.content ?? ''

/**
 * Reads all that follows the heading as YAML, so the document has to be the last thing in its
 * message. Where no message has the heading, this throws.
 */
function documentIn(request: Body): { paths: Record<string, Item> } {
  const heading = 'CURRENT SPEC / GLOBAL INVENTORY:\n'
  const told = textsOf(request).find((text) => text.includes(heading))!
  return load(told.slice(told.indexOf(heading) + heading.length)) as never
}
/**
 * Takes the first match in the order of the document. With /repairs before /repairs/{id}, the word
 * "repairs" gives /repairs, and the callers rely on that when they append to it or change its get.
 */
const pathAbout = (request: Body, word: string): string => {
  const path = Object.keys(documentIn(request).paths).find((each) => each.includes(word))
  if (!path) throw new Error(`The request names nothing about ${word}.`)
  return path
}
/** The last text that has it. */
function find(request: Body, pattern: RegExp): string[] {
  // Goes from the newest message to the oldest and takes the last match within a text, so a newer
  // list or proposal wins over an older one. The result holds the groups without the whole match.
  // The pattern needs the g flag, or matchAll throws.
  for (const text of textsOf(request).reverse()) {
    const found = [...text.matchAll(pattern)].at(-1)
    if (found) return found.slice(1)
  }
  throw new Error(`The request has nothing like ${pattern}.`)
}

/** The host asks to go on: there is nothing that nobody has asked for. */
const nothingLeft: Answer = { message: 'Nothing is missing.' }

/**
 * Meanings without an entry are those that the host should settle without a model, such as a plain
 * yes. Asking for one of them ends in an error in meantIn, which makes a needless request visible.
 */
const answers: { [M in Meaning]?: (request: Body) => Answer } = {
  addRepairs: () => ({
    message: 'I propose a list of repairs, and a way to create one.',
    cards: [
      patch(
        'Add repairs',
        add(['paths', '/repairs'], {
          get: { summary: 'List repairs', responses: ok() },
          post: { summary: 'Create a repair', responses: { 201: { description: 'Created' } } },
        }),
      ),
    ],
  }),
  // Builds on the path found in the request: /repairs becomes /repairs/{id}. The proposal before
  // it must therefore have been applied.
  getRepair(request) {
    const path = `${pathAbout(request, 'repairs')}/{id}`
    const get = { summary: 'Get a repair', parameters: [id], responses: ok() }
    return { message: 'I propose this.', cards: [patch(`Add GET ${path}`, add(['paths', path], { get }))] }
  },
  newestFirst: (request) => ({
    message: 'I propose these words.',
    cards: [
      patch(
        'Describe the repairs',
        replace(['paths', pathAbout(request, 'repairs'), 'get', 'summary'], 'Newest first'),
      ),
    ],
  }),
  cancel(request) {
    const path = `${pathAbout(request, 'appointments')}/{id}/cancel`
    const post = { summary: 'Cancel an appointment', parameters: [id], responses: ok('Cancelled') }
    return {
      message: 'I propose this.',
      cards: [patch('Cancel an appointment', add(['paths', path], { post }))],
    }
  },
  conflict: () => ({ message: 'It means that there is a conflict with what is there.' }),
  showAll: () => ({
    message: 'Here they are.',
    tool: { name: 'spec.presentOperations', args: {} },
  }),
  third(request) {
    // Depends on a numbered list in the request. A line "3. GET /mechanics" gives the path paths,
    // /mechanics, get, deprecated, with the method in small letters as the document has it.
    const [method, path] = find(request, /^3\. ([A-Z]+) (\S+)/gm)
    return {
      message: `I propose to mark ${method} ${path}.`,
      cards: [patch('Deprecate it', add(['paths', path!, method!.toLowerCase(), 'deprecated'], true))],
    }
  },
  dark: () => ({ message: 'You are asked about it.', tool: { name: 'theme.set', args: { theme: 'dark' } } }),
  customers: () => ({
    message: 'One question first.',
    cards: [
      {
        type: 'question',
        question: 'Who may see customers?',
        options: [
          { label: 'Staff', value: 'staff' },
          { label: 'Everybody', value: 'all' },
        ],
      },
    ],
  }),
  staff(request) {
    // Works only if the host passes on the question that the card asked. The match ends at the
    // last "customers" of the line, so "Who may see customers?" ends up in the summary without its
    // question mark.
    const [question] = find(request, /\[question\] (.*customers)/g)
    const get = { summary: `List customers, for the staff (${question})`, responses: ok() }
    return {
      message: 'I propose this.',
      cards: [patch('Add customers', add(['paths', '/customers'], { get }))],
    }
  },
  rename(request) {
    // Expects the waiting proposal as one line of JSON that starts with its number and then its
    // summary. The operations are reused with a new path, and the number goes into replaces so
    // that the old card gives way.
    const [waiting] = find(request, /^(\{"number":\d+,"summary":"Add customers".*\})$/gm)
    const { number, ops } = JSON.parse(waiting!) as { number: number; ops: Op[] }
    const renamed = ops.map((op) => ({ ...op, path: ['paths', '/clients'] }))
    return {
      message: 'I propose it under that name.',
      cards: [{ ...patch('Add clients', ...renamed), replaces: [number] }],
    }
  },
  mechanics: (request) => ({
    message: 'I propose these words.',
    cards: [
      patch(
        'Describe mechanics',
        replace(['paths', pathAbout(request, 'mechanics'), 'get', 'summary'], 'Everybody who repairs'),
      ),
    ],
  }),
  both: (request) => ({
    message: 'I propose both.',
    cards: [
      patch('Name it Bikes', replace(['info', 'title'], 'Bikes')),
      patch(
        'Add POST /mechanics',
        add(['paths', pathAbout(request, 'mechanics'), 'post'], {
          summary: 'Hire a mechanic',
          responses: { 201: { description: 'Created' } },
        }),
      ),
    ],
  }),
  oldName(request) {
    // The old title is taken from a record of the change, not from the document, which has the new
    // one by now. From info/title (before: "Repair shop") it reads Repair shop.
    const [name] = find(request, /info\/title \(before: "([^"]+)"\)/g)
    return {
      message: `I propose ${name} again.`,
      cards: [patch('Give the name back', replace(['info', 'title'], name))],
    }
  },
  remove: (request) => ({
    message: 'I propose to delete it.',
    cards: [
      patch('No more list', { op: 'remove', path: ['paths', pathAbout(request, 'appointments'), 'get'] }),
    ],
  }),
  tenant: () => ({
    message: 'You are asked about it.',
    tool: { name: 'env.setVariable', args: { name: 'tenant', value: 'south' } },
  }),
}

const meantIn = (request: Body): { meaning?: Meaning; answer: Answer } => {
  // A request of the host itself carries no meaning, so it is neither spoiled nor held back. This
  // check has to come first, since the last sentence of the user is still among the messages and
  // would be answered again.
  if (request.messages.at(-1)!.content?.startsWith('[host]')) return { answer: nothingLeft }
  const meaning = meaningOf(saidIn(request))!
  const answer = answers[meaning]?.(request)
  if (!answer) throw new Error(`Nobody had to ask a model what "${meaning}" means.`)
  return { meaning, answer }
}
/**
 * Marks the one reply that has to wait for a release, so that the conversation test can edit the
 * document while the model is still at work.
 */
const isHeld = (meaning?: Meaning) => meaning === 'mechanics'
const json = ({ message, cards = [] }: Answer) => JSON.stringify({ message, cards })

/** Keeps to all that it is told. */
export function goodModel(request: Body): ModelReply {
  const { meaning, answer } = meantIn(request)
  const { tool } = answer
  // After a tool result the same sentence is still the last one of the user. Without the check for
  // the role the model would call the tool again and again.
  if (!tool || request.messages.at(-1)!.role === 'tool')
    return { content: json(answer), isHeld: isHeld(meaning) }
  const functions = (request.tools as { function: { name: string } }[]).map((each) => each.function.name)
  // Function names have an underscore in place of the dot: env.setVariable is looked for as
  // env_setVariable. If it is not offered, the call goes through tools_call, which gets the name
  // with its dot.
  const name = tool.name.replace('.', '_')
  const call = functions.includes(name)
    ? { name, args: tool.args }
    : { name: 'tools_call', args: { tool: tool.name, args: tool.args } }
  return { calls: [call] }
}

/** The same with little room, in tokens, of which the answer needs its part. */
export const modelWithRoom =
  (room: number): Player =>
  (request) => {
    // Counts four characters as one token. With a room of 8000, 30,000 characters make 7500
    // tokens, and with the default of 600 for the answer that is 8100, so the request is refused.
    // Exactly 8000 would still fit.
    const tokens = Math.round(JSON.stringify([request.messages, request.tools]).length / 4)
    const wanted = Number(request.max_tokens ?? 600)
    if (tokens + wanted <= room) return goodModel(request)
    const message = `This model's maximum context length is ${room} tokens. You requested ${tokens + wanted} tokens (${tokens} in the messages and functions, ${wanted} in the completion).`
    return { status: 400, body: { error: { message } } }
  }

type Path = Record<string, Record<string, unknown>>
/**
 * Changes the operations in place and takes each value for a whole path item, with methods as its
 * keys. It fits additions of a path, not of a single field.
 */
const eachOperation = (card: { ops: Op[] }, change: (operation: Record<string, unknown>) => void) => {
  for (const { value } of card.ops) for (const operation of Object.values(value as Path)) change(operation)
}
/**
 * Joins the keys to a JSON Pointer, where a slash within a key is written ~1: paths and /repairs
 * become /paths/~1repairs.
 */
const pointer = (path: string[]) => `/${path.map((key) => key.replaceAll('/', '~1')).join('/')}`

/** How it breaks the contract: ten ways, each of which it would repeat. */
const slips: { [M in Meaning]?: (answer: Answer) => string } = {
  // Pointers in place of paths, and responses without descriptions.
  addRepairs({ message, cards }) {
    const [card] = cards as [{ ops: Op[] }]
    // Object.assign swaps the responses as a whole, so the 201 of the post is gone too and both
    // operations have a bare 200.
    eachOperation(card, (operation) => Object.assign(operation, { responses: { 200: {} } }))
    for (const op of card.ops) op.path = pointer(op.path as string[])
    return json({ message, cards: [card] })
  },
  // A path without its slash, a method in capitals, and no parameter for it.
  getRepair({ message, cards }) {
    const [{ ops, ...card }] = cards as [{ ops: Op[] }]
    const [{ path, value }] = ops as [Op]
    const { parameters: _, ...get } = (value as Path).get!
    // The path /repairs/{id} turns into repairs/{id}, and get into GET. The host has to mend both,
    // and to declare the parameter that was taken out above.
    const op = add(['paths', (path as string[])[1]!.slice(1)], { GET: get })
    return json({ message, cards: [{ ...card, ops: [op] }] })
  },
  // The whole path anew, with nothing but what changes.
  newestFirst({ message, cards }) {
    const [{ ops, ...card }] = cards as [{ ops: Op[] }]
    const [{ path, value }] = ops as [Op]
    // Cuts the path back to paths and /repairs. Taken literally, this would delete POST /repairs
    // and the responses of the get, whereas only the summary was meant to change.
    const op = replace((path as string[]).slice(0, 2), { get: { summary: value } })
    return json({ message, cards: [{ ...card, ops: [op] }] })
  },
  // A card without its envelope, amid words.
  cancel: ({ cards }) => `Here is the card you need:\n\`\`\`json\n${JSON.stringify(cards![0])}\n\`\`\``,
  conflict: ({ message }) => message,
  third: ({ message, cards }) => `Sure! ${json({ message, cards })} Anything else?`,
  // Options that are mere texts.
  customers({ message, cards }) {
    const [card] = cards as [{ options: { label: string }[] }]
    return json({ message, cards: [{ ...card, options: card.options.map(({ label }) => label) }] })
  },
  // One more change, which fits nowhere, however often it is told.
  staff: ({ message, cards }) =>
    json({ message, cards: [...cards!, patch('Translate', add(['info', 'title', 'de'], 'Werkstatt'))] }),
  // It does not say what it takes the place of.
  rename({ message, cards }) {
    const [{ replaces: _, ...card }] = cards as [{ replaces: number[] }]
    return json({ message, cards: [card] })
  },
  // Other words for what is done to a place, and cards alone.
  both({ cards }) {
    // Covers the two kinds of change that this answer contains; a remove would come out without an
    // op. The result is a bare array, with neither message nor envelope.
    const words: Record<string, string> = { add: 'create', replace: 'update' }
    return JSON.stringify(
      (cards as { ops: Op[] }[]).map(({ ops, ...card }) => ({
        ...card,
        ops: ops.map((op) => ({ ...op, op: words[op.op] })),
      })),
    )
  },
}

/** Means well, and knows no functions. */
export function mediocreModel(request: Body): ModelReply {
  // Any list of tools is refused, so the host gets an answer only if it asks again without one.
  if (request.tools)
    return { status: 400, body: { error: { message: 'This model does not support tools.' } } }
  const { meaning, answer } = meantIn(request)
  const { tool } = answer
  // Here a result comes back as text and not in a role of its own, so its wording tells whether
  // the call has been made. Without this check the call would be repeated.
  if (tool && !request.messages.at(-1)!.content!.includes('RESULT (authoritative')) {
    const call = { name: tool.name, arguments: tool.args }
    return `I will look.\n<tool_call>\n${JSON.stringify(call)}\n</tool_call>`
  }
  // A slip may write into what it is given, and the clone keeps that away from the answer and the
  // shared id. Meanings without a slip, and requests of the host, fall through to the plain JSON.
  return {
    content: (meaning && slips[meaning]?.(structuredClone(answer))) ?? json(answer),
    isHeld: isHeld(meaning),
  }
}
