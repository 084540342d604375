/*
 * Sends requests to a backend and tells an agent how the answers compare with the document. A
 * single call goes straight to callBackend, while contract tests and the search for drift choose
 * operations and hand them to probe. That function takes one page of them, lets a few workers run
 * tryOne until the time is over, cleans up, and says where the next page starts. The tries of one
 * run share a Records, so its order of turns, then cleaners, matters. Judgements for single calls
 * and for runs both pass through told, so they read alike.
 */
import { clipped } from '../../../base/clipped'
import { errorText } from '../../../base/error-text'
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import type { OpenApiDocument } from '../../../openapi/document'
import { pointerKeys, pointerTo, valueAt } from '../../../openapi/json-pointer'
import { type Judgement, type Verdict, verdictOf } from '../../../openapi/judge/verdict'
import { operationProtocol } from '../../../openapi/operation-protocol'
import type { CallValues } from '../../../request/model/sending/operation-call'
import { notOurs } from '../../judge/changes-others'
import { judge } from '../../judge/judge'
import { Records } from '../../judge/records'
import { tryOperation } from '../../judge/try-operation'
import { inFamilies, inTurns } from '../../judge/turns'
import { fromParameter, pageOf, startWithin } from '../answer-size'
import { backendOf, callBackend, chosenBackend, valuesOf } from '../call-backend'
import { findOperation, type LocatedOperation, operationsOf } from '../operations'
import { authOf, authParameter, sameAuth } from '../sign-in'
import {
  baseUrlParameter,
  bodyParameter,
  refParameter,
  secondsParameter,
  type Tool,
  type ToolContext,
  usualSeconds,
} from '../tool'

const longestBody = 20_000
/**
 * Shared out among the results of a page by probe: with 50 results each list of problems gets 400,
 * with a single result all 20,000.
 */
const roomForProblems = 20_000
/**
 * Divided by the number of different reasons, so with four reasons the operations named under each
 * get 1,250.
 */
const roomForReasons = 5_000
/**
 * The upper limit of a page. A page is often shorter, because nextFamilies would rather stop early
 * than split a family.
 */
const mostOperations = 50
const atOnce = 4

const refs = {
  type: 'array',
  items: { type: 'string' },
  description: 'The operations, each as "METHOD /path". Without it those that only read.',
}
/**
 * Naming an operation here does two things: chosenOperations adds it to the run even without
 * "refs", and tryOne passes on that it is allowed.
 */
const mayChange = {
  type: 'array',
  items: { type: 'string' },
  description:
    'Operations that are sent even if they change or delete what was there before the test: "DELETE /customers" then deletes all customers. Only what your user has asked for.',
}
const headers = {
  type: 'object',
  additionalProperties: { type: 'string' },
  description: 'Sent with each request, such as Authorization.',
}
const values = {
  type: 'object',
  description: 'What the request carries.',
  properties: {
    path: { type: 'object', description: 'Path parameters by name.' },
    query: { type: 'object', description: 'Query parameters by name.' },
    header: { type: 'object', description: 'Headers by name.' },
    body: bodyParameter,
  },
  additionalProperties: false,
}

export const requestTools: Tool[] = [
  {
    name: 'ping_target',
    description: 'Check whether the backend can be reached, and how fast it answers.',
    parameters: { baseUrl: baseUrlParameter },
    effect: 'reads',
    async run({ baseUrl }, context, signal) {
      // This stands outside the try: an error in finding the address fails the call, and is not
      // told as a backend that can't be reached.
      const url = backendOf(await context.specification.document(), context, baseUrl)
      try {
        // A document of its own with nothing but GET / goes with the call, so the real document
        // need not describe that path.
        const root = { method: 'get', path: '/' }
        // The status is not looked at: a 404 or 500 counts as reachable too, since something
        // answered. Only an error thrown on the way leads to false.
        const { status, durationMs } = await callBackend(
          context,
          { paths: { '/': { get: {} } } },
          root,
          {},
          url,
          signal,
        )
        return { url, reachable: true, status, durationMs }
      } catch (error) {
        return { url, reachable: false, error: errorText(error) }
      }
    },
  },
  {
    name: 'send_request',
    description:
      'Call an operation of the backend with values of your own. Answers the response, and whether it is as documented: "passed", "failed", "refused" (the request never counted) or "unchecked" (part could not be judged).',
    parameters: {
      ref: refParameter,
      values,
      pick: {
        type: 'string',
        description:
          'Only this part of a JSON body, as a JSON Pointer such as "/items/0". Long bodies are cut.',
      },
      auth: authParameter,
      baseUrl: baseUrlParameter,
    },
    required: ['ref'],
    effect: 'destroys',
    async run({ ref, values: given, pick, auth, baseUrl }, context, signal) {
      const document = await context.specification.document()
      const found = findOperation(document, ref)
      const server = chosenBackend(document, context, baseUrl, found)
      const sent = (given ?? {}) as CallValues
      const backend = [context, document, found, sent, server, signal, authOf(auth)] as const
      // An agent reads the text, and no secret hides from its gate in other writing.
      const { bytes: _, ...response } = await callBackend(...backend)
      // Without "pick" the body stays as it was received. With it the part is written anew as
      // JSON, and where nothing is found the body becomes empty and nothingPicked says what there
      // is instead.
      const { wanted = '', nothingPicked } =
        pick === undefined ? { wanted: response.body } : partOf(response.body, String(pick))
      // The cut comes after the pick, so a small part deep inside a very long body still arrives
      // whole.
      const body = startWithin(wanted, longestBody)
      // The judge gets the response with its full body and all headers, so neither "pick" nor the
      // cuts made here can change the verdict. bodyLength is there only if something was cut, and
      // counts the picked part, not the whole body.
      return {
        ...response,
        headers: Object.fromEntries(pageOf(Object.entries(response.headers), 0, { room: 3000 }).items),
        body,
        ...(nothingPicked && { nothingPicked }),
        ...(body !== wanted && { bodyLength: wanted.length }),
        ...told(judge(document, found, response, sent.header ?? {})),
      }
    },
  },
  {
    name: 'run_contract_tests',
    description:
      'Send requests made from the examples of the document, and check status, headers and body of each answer. What the server refused never counted: nobody knows yet whether it works. Of one that is unchecked, part could not be judged. Changes and deletes only what the test itself has made, and skips the rest: name the operation that makes a thing, too. What is left of that it deletes where the document says how. At most 50 operations at a time.',
    parameters: {
      refs,
      mayChange,
      tag: { type: 'string', description: 'Only operations with this tag.' },
      headers,
      auth: sameAuth,
      baseUrl: baseUrlParameter,
      seconds: secondsParameter,
      from: fromParameter,
    },
    effect: 'destroys',
    async run(args, context, signal) {
      const document = await context.specification.document()
      // The counts below are of this page alone, while "total" in the rest of the page is the
      // number of all chosen operations.
      const { results, ...page } = await probe(chosenOperations(document, args), args, context, signal)
      // An operation without an answer is added to "failed" in the summary, but keeps its own
      // verdict "error" in the results.
      const count = (wanted: Result['verdict']) => results.filter(({ verdict }) => verdict === wanted).length
      return {
        passed: count('passed'),
        failed: count('failed') + count('error'),
        refused: count('refused'),
        unchecked: count('unchecked'),
        skipped: count('skipped'),
        ...page,
        results,
      }
    },
  },
  {
    name: 'detect_drift',
    description:
      'Find out where the backend and the document differ: missing endpoints, failing connections, answers that are not as documented. Sends only requests that read, for at most 50 operations at a time. Of those that it could not compare it tells why: they may differ as well.',
    parameters: {
      refs,
      headers,
      auth: sameAuth,
      baseUrl: baseUrlParameter,
      seconds: secondsParameter,
      from: fromParameter,
    },
    effect: 'acts',
    async run(args, context, signal) {
      const document = await context.specification.document()
      // Without "refs" this begins with all operations, not with the reading ones that
      // chosenOperations would give, so that those left out can be named under notCompared.
      const all = args.refs === undefined ? operationsOf(document) : chosenOperations(document, args)
      // The filter also holds for operations named in "refs": one that may change data is never
      // sent from here, only listed.
      const { results, ...page } = await probe(all.filter(onlyReads), args, context, signal)
      const withVerdict = (...wanted: Result['verdict'][]) =>
        results.filter(({ verdict }) => wanted.includes(verdict))
      // Taken from all operations and not from the page, so the same ones are told again with each
      // page.
      const changers = all
        .filter((each) => !onlyReads(each))
        .map(({ ref }) => ({ ref, reason: 'It may change data: run_contract_tests can send it.' }))
      // A refusal or a skip brings its own reason. An unchecked result may have none, and then the
      // parts that could not be judged are named.
      const unknown = withVerdict('refused', 'unchecked', 'skipped').map((result) => ({
        ref: result.ref,
        reason: result.reason ?? `Part of it could not be judged: ${result.unchecked?.join(', ')}`,
      }))
      // An "error" counts as compared, because no answer is itself a difference. It has no status,
      // which driftOf tells as "unreachable".
      return {
        ...page,
        compared: withVerdict('passed', 'failed', 'error').length,
        drifts: withVerdict('failed', 'error').map(({ ref, status, problems, reason }) => ({
          ref,
          kind: driftOf(status),
          problems: problems ?? [reason],
        })),
        notCompared: byReason([...unknown, ...changers]),
      }
    },
  },
]

/** A part of a JSON body, or why there is none. */
function partOf(body: string, pointer: string): { wanted?: string; nothingPicked?: string } {
  // Only undefined means that the body is no JSON. Values such as null, false or 0 are JSON and
  // can be picked from.
  const whole = tryJson(body)
  if (whole === undefined) return { nothingPicked: 'The body is no JSON. Call without "pick" to read it.' }
  const keys = pointerKeys(pointer)
  // A pointer is empty, for the whole body, or begins with a slash. Something like "items/0" is
  // not looked up and ends in the hint below.
  const part = pointer === '' || pointer.startsWith('/') ? valueAt(whole, keys) : undefined
  if (part !== undefined) return { wanted: JSON.stringify(part) }
  // Looks for the deepest place on the way that exists. For "/items/0/name" in
  // {"items":[{"id":1}]} the keys before index 2 lead to a value, so the holder is "/items/0" and
  // the hint offers "/items/0/id".
  const there = keys.findLastIndex((_, at) => valueAt(whole, keys.slice(0, at)) !== undefined)
  // With no keys at all the search gives -1, which has to become 0 for the root to be the holder.
  const holder = keys.slice(0, Math.max(0, there))
  // Object() lets null or a number through as something without keys, where Object.keys(null)
  // would throw. The hint then says "no members".
  const names = Object.keys(Object(valueAt(whole, holder))).map((name) => pointerTo([...holder, name]))
  const found = pageOf(names, 0, { room: 1000 }).items.join(', ') || 'no members'
  return { nothingPicked: `The body has nothing at "${pointer}". There is: ${found}.` }
}

/** Operations that share a reason are told together: it may be the same for hundreds. */
function byReason(all: readonly { ref: string; reason: string }[]) {
  // A Set keeps the order in which the reasons first came, so results of the page stand before the
  // operations that were left out.
  const reasons = [...new Set(all.map(({ reason }) => reason))]
  return reasons.map((reason) => {
    const refs = all.filter((each) => each.reason === reason).map(({ ref }) => ref)
    const room = roomForReasons / reasons.length
    // The count is that of all operations with this reason, even where the room is too small to
    // name each of them.
    return { reason: clipped(reason, 500), count: refs.length, refs: pageOf(refs, 0, { room }).items }
  })
}

/**
 * The verdict is taken out of what told gives because it is widened here: a run knows two outcomes
 * that no judgement has.
 */
interface Result extends Omit<ReturnType<typeof told>, 'verdict'> {
  ref: string
  /** "skipped" where nothing was sent, "error" where no answer came. */
  verdict: Verdict | 'skipped' | 'error'
  /** Absent when there was no answer. */
  status?: number
  durationMs?: number
}

/** A judgement as an agent reads it: only what is to be said. */
function told(judgement: Judgement) {
  const { findings, refusal } = judgement
  // Empty lists are left out of the answer, so where "problems" or "unchecked" is present it has
  // at least one entry. Callers rely on that when they fall back with "??".
  const problems = findings.flatMap((each) => each.problems ?? [])
  const unchecked = findings.flatMap((each) => each.unchecked ?? [])
  return {
    verdict: verdictOf(judgement),
    ...(refusal && { reason: refusal.reason }),
    ...(problems.length > 0 && { problems }),
    ...(unchecked.length > 0 && { unchecked }),
  }
}

/**
 * The three statuses are those by which HTTP says that a path is not found, a method not allowed
 * or not implemented. Any other, such as 500, is a mismatch.
 */
function driftOf(status: number | undefined): string {
  if (status === undefined) return 'unreachable'
  return [404, 405, 501].includes(status) ? 'missing endpoint' : 'mismatch'
}

/** Calls the chosen operations, a few at a time, and tells what was found until the time was over. */
async function probe(
  chosen: readonly LocatedOperation[],
  args: JsonObject,
  context: ToolContext,
  signal: AbortSignal,
) {
  const document = await context.specification.document()
  const start = Number(args.from ?? 0)
  // "from" counts operations in the order of their families, not in that of the document or of
  // "refs". It fits the next call only if that call chooses the same operations again.
  const waiting = nextFamilies(inFamilies(chosen), start)
  const timeOut = AbortSignal.timeout(Number(args.seconds ?? usualSeconds) * 1000)
  // Ends the tries on whichever comes first, the caller's cancelling or the time limit. The
  // cleaners below are given the caller's signal alone, so that what the test made is still
  // deleted after the time was over. Their results are not reported.
  const end = AbortSignal.any([signal, timeOut])
  // One for the whole run: each try gets it, and the cleaners are worked out from it at the end.
  const records = new Records()
  const results: Result[] = []
  for (const turn of inTurns(waiting)) {
    // The workers take from the same array. Nothing is awaited between the check and the shift, so
    // no two of them get the same operation.
    const work = async () => {
      for (let next = turn.shift(); next && !end.aborted; next = turn.shift()) {
        results.push(await tryOne(next, document, context, records, args, end))
      }
    }
    // All workers have to be done before the next turn begins. An error does not break this off,
    // because tryOne makes a result of it.
    await Promise.all(Array.from({ length: atOnce }, work))
  }
  // What nobody has asked to delete was made for this test alone.
  for (const cleaner of inTurns(records.cleaners(operationsOf(document))).flat())
    await tryOne(cleaner, document, context, records, args, signal)
  // Where the time was over, some that stand behind the first one left have had their turn, and get it again.
  const left = waiting.findIndex(({ ref }) => !results.some((result) => result.ref === ref))
  // With a start of 50 and no result for the third one waiting, next is 52. If all have a result
  // it is the start of the following page, and it is left out once it reaches the total.
  const next = start + (left < 0 ? waiting.length : left)
  // The maximum keeps this from dividing by zero when the time was over before anything had a
  // result.
  const room = Math.floor(roomForProblems / Math.max(1, results.length))
  return {
    total: chosen.length,
    ...(next < chosen.length && { next }),
    ...(timeOut.aborted && { stopped: 'The time for one run was over.' }),
    results: results.map(({ problems, unchecked, ...result }) => ({
      ...result,
      ...(problems && { problems: firstWithin(problems, room) }),
      ...(unchecked && { unchecked: firstWithin(unchecked, room) }),
    })),
  }
}

/** As many as there is room for, and whole collections if that can be. */
function nextFamilies(families: readonly LocatedOperation[][], start: number): LocatedOperation[] {
  // Families of 30, 15 and 10 from 0 give sums of 30, 45 and 55: the page ends at 45, and the
  // third waits for the next one. A single family of 60 has no end within reach, so it is cut at
  // 50 and goes on from there.
  let end = start
  let passed = 0
  for (const { length } of families) {
    passed += length
    // Sums up to the start belong to earlier pages. As the sum only grows, the last one that fits
    // wins.
    if (passed > start && passed <= start + mostOperations) end = passed
  }
  return families.flat().slice(start, end > start ? end : start + mostOperations)
}

/**
 * Limits twice: how many texts are taken, and how long each of them may be.
 */
const firstWithin = (texts: string[], room: number): string[] =>
  pageOf(texts, 0, { room }).items.map((text) => clipped(text, room))

/** Nothing of the backend's changes unless whoever asks has named the operation. */
const onlyReads = ({ method, operation }: LocatedOperation): boolean =>
  ['get', 'head', 'query'].includes(method) && operationProtocol(operation) === 'http'

function chosenOperations(document: OpenApiDocument, args: JsonObject): LocatedOperation[] {
  const { refs, mayChange, tag } = args
  // The map goes by the ref that was found, so an operation named in both lists is sent once.
  const named = new Map(
    [...listOf(refs), ...listOf(mayChange)].map((ref) => {
      const found = findOperation(document, ref)
      return [found.ref, found]
    }),
  )
  // Named operations are taken as they are, and "tag" plays no part then. An empty list counts as
  // given, and does not bring back the reading ones.
  if (refs ?? mayChange) return [...named.values()]
  return operationsOf(document).filter(
    (each) => onlyReads(each) && (tag === undefined || each.operation.tags?.includes(String(tag))),
  )
}

/**
 * Tries one operation and always resolves: a skip, a judged answer and an error each become a
 * Result. What to send comes from tryOperation, which calls back with an example and the operation
 * to send it to; the backend, headers and credentials are added here.
 */
async function tryOne(
  located: LocatedOperation,
  document: OpenApiDocument,
  context: ToolContext,
  records: Records,
  { headers: given, auth, baseUrl, mayChange }: JsonObject,
  signal: AbortSignal,
): Promise<Result> {
  const { ref } = located
  try {
    const server = chosenBackend(document, context, baseUrl, located)
    // Both sides are refs as findOperation gives them, so the writing used in "mayChange" need not
    // match letter for letter what is compared.
    const isAllowed = listOf(mayChange).some((each) => findOperation(document, each).ref === ref)
    const trial = await tryOperation(document, located, records, isAllowed, (example, placed) => {
      const sent = valuesOf(example)
      // Headers compares names without regard to case. A given "authorization" therefore replaces
      // an "Authorization" of the example, where a plain merge of objects would keep both.
      const own = new Headers(recordOf(given) as Record<string, string>)
      const others = Object.entries(recordOf(sent.header)).filter(([name]) => !own.has(name))
      const header = { ...Object.fromEntries(others), ...recordOf(given) }
      return callBackend(context, document, placed, { ...sent, header }, server, signal, authOf(auth))
    })
    if (trial.skipped !== undefined) {
      // Other skips get no such hint, since it speaks of this one reason.
      const hint = trial.skipped === notOurs ? ' Where that is wanted, name it in "mayChange".' : ''
      return { ref, verdict: 'skipped', reason: trial.skipped + hint }
    }
    const { status, durationMs } = trial.response
    const result = { ref, status, durationMs, ...told(trial) }
    // The advice is only for a caller who gave neither headers nor auth. With credentials given, a
    // 401 keeps its reason unchanged.
    const needsKey = status === 401 && (given ?? auth) === undefined
    return needsKey
      ? { ...result, reason: `${result.reason}. Give credentials in "headers" or "auth".` }
      : result
  } catch (error) {
    // For the tries of a page the signal includes the time limit, so running out of time reads as
    // a sentence and not as the text of an abort error.
    const problem = signal.aborted ? 'There was no answer before the run was over.' : errorText(error)
    return { ref, verdict: 'error', problems: [problem] }
  }
}
