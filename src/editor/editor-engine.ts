import { isRecord, type JsonObject } from '../base/record'
import { inSteps, type Steps } from '../base/steps'
import { changeBetween, partOf } from '../base/text-change'
import type { Operation, Operations } from './engine/operations'
import type { EngineAnswer, EngineRequest } from './engine/worker-protocol'

export interface EditorEngine {
  /**
   * Runs an operation in the editors' worker. Answers undefined when a newer request for the same operation
   * has overtaken this one, or the engine was closed.
   */
  ask<Name extends Operation>(
    operation: Name,
    request: Parameters<Operations[Name]>[0],
  ): Promise<ReturnType<Operations[Name]> | undefined>
  close(): void
}

interface Job {
  operation: Operation
  request: unknown
  isOvertaken(): boolean
  resolve(answer: unknown): void
  reject(error: Error): void
}

/** One per editor, so that editors don't overtake each other; all share one worker. */
export function openEditorEngine(): EditorEngine {
  const newest = new Map<Operation, number>()
  let asked = 0
  return {
    ask(operation, request) {
      const own = ++asked
      newest.set(operation, own)
      return new Promise((resolve, reject) => {
        const isOvertaken = () => newest.get(operation) !== own
        enqueue({ operation, request, isOvertaken, resolve: resolve as Job['resolve'], reject })
      })
    },
    close: () => newest.clear(),
  }
}

/** The worker gets one job at a time, so that an overtaken one costs nothing. */
const waiting: Job[] = []
let running: Job | undefined
let worker: Worker | undefined
/** A pattern in a schema can keep the worker busy for ever. Only formatting takes texts of any length. */
const timeLimit = (operation: Operation) => (operation === 'formatYaml' ? 60_000 : 15_000)
let deadline: ReturnType<typeof setTimeout> | undefined

function enqueue(job: Job): void {
  waiting.push(job)
  runNext()
}

function runNext(): void {
  while (!running && waiting.length > 0) {
    const job = waiting.shift()!
    if (job.isOvertaken()) {
      job.resolve(undefined)
      continue
    }
    running = job
    worker ??= startWorker()
    void inSteps(send(job, worker))
    deadline = setTimeout(
      () => replaceWorker("The editor's worker takes too long."),
      timeLimit(job.operation),
    )
  }
}

function finish(settle: (job: Job) => void): void {
  const job = running
  running = undefined
  clearTimeout(deadline)
  if (job?.isOvertaken()) job.resolve(undefined)
  else if (job) settle(job)
  runNext()
}

function startWorker(): Worker {
  // It stays for as long as the page: starting it and compiling a large schema take longer than most requests.
  const started = new Worker(new URL('./editor.worker.ts', import.meta.url), {
    type: 'module',
    name: 'schema-editor',
  })
  started.onmessage = ({ data }: MessageEvent<EngineAnswer>) =>
    finish((job) => ('error' in data ? job.reject(new Error(data.error)) : job.resolve(data.answer)))
  started.onerror = ({ message }) => replaceWorker(message || "The editor's worker has failed.")
  return started
}

/** The next request starts a new one, which knows no schema and no text yet. */
function replaceWorker(reason: string): void {
  worker?.terminate()
  worker = undefined
  schemaIds.clear()
  lastText = ''
  finish((job) => job.reject(new Error(reason)))
}

/** To copy 13 MB at once would hold up the page. */
const longestPiece = 250_000

/** Hands a job over, and a long text before it in pieces. */
function* send(job: Job, to: Worker): Steps<void> {
  const { textChange, ...message } = messageOf(job)
  if (!textChange) return to.postMessage(message)
  const { inserted } = textChange
  let { start, end } = textChange
  let sent = 0
  for (; inserted.length - sent > longestPiece; sent += longestPiece) {
    const piece = partOf(inserted, sent, sent + longestPiece)
    to.postMessage({ textChange: { start, end, inserted: piece } } satisfies EngineRequest)
    start = end = start + longestPiece
    yield
    if (to !== worker) return
  }
  to.postMessage({
    ...message,
    textChange: { start, end, inserted: partOf(inserted, sent, inserted.length) },
  })
}

const maxSchemas = 16
let lastSchemaId = 0
/** The schemas that the worker holds, the least recently used first. */
const schemaIds = new Map<JsonObject, number>()
/** That of the last request: to hand over 13 MB after each pause in typing would hold up the page. */
let lastText = ''

function messageOf({ operation, request }: Job): EngineRequest {
  if (!isRecord(request) || typeof request.text !== 'string') return { operation, request }
  const { text, ...rest } = request
  const textChange = changeBetween(lastText, text)
  lastText = text
  return { operation, textChange, ...schemaApart(rest) }
}

function schemaApart(request: JsonObject): Omit<EngineRequest, 'operation'> {
  if (!isRecord(request.schema)) return { request }
  const { schema, ...rest } = request
  const known = schemaIds.get(schema)
  const schemaId = known ?? ++lastSchemaId
  schemaIds.delete(schema)
  schemaIds.set(schema, schemaId)
  if (known !== undefined) return { request: rest, schemaId }
  const [oldest, forgetSchema] = schemaIds.size > maxSchemas ? schemaIds.entries().next().value! : []
  if (oldest) schemaIds.delete(oldest)
  return { request: rest, schemaId, newSchema: schema, forgetSchema }
}
