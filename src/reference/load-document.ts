/*
 * Loads an API document into the model that the viewer shows. If an upgrade is wanted, the
 * document goes in parts to one shared worker and comes back in parts, matched to its caller by
 * id; then the page builds the reference from it. Failures become a reference too. Texts are
 * remembered briefly, so that viewers of the same one share a single load.
 */
import { isRecord, type JsonObject } from '../base/record'
import { inSteps, type Steps } from '../base/steps'
import { addPart, cutDocument } from '../openapi/document-parts'
import { type ApiReference, failedReference, loadApiReference } from './model/load-api-reference'
import type { UpgradeAnswer, UpgradeRequest } from './upgrade.worker'

interface Upgrade {
  /** As far as it has arrived. */
  document?: JsonObject
  /**
   * Settles the caller's promise: without an error it resolves with what has been gathered in
   * `document`.
   */
  end(error?: string): void
}

let worker: Worker | undefined
let lastId = 0
/**
 * Upgrades that wait for their last answer, by id; several may share the worker.
 */
const running = new Map<number, Upgrade>()

function startWorker(): Worker {
  const started = new Worker(new URL('./upgrade.worker.ts', import.meta.url), {
    type: 'module',
    name: 'api-reference',
  })
  started.addEventListener('message', ({ data }: MessageEvent<UpgradeAnswer>) => {
    const upgrade = running.get(data.id)
    // Answers for an id that is no longer waiting are ignored.
    if (!upgrade) return
    if ('part' in data) upgrade.document = addPart(upgrade.document, data.part)
    else {
      // An answer without `part` is the last one for its id.
      running.delete(data.id)
      upgrade.end(data.error)
    }
  })
  started.addEventListener('error', ({ message }) => {
    // A failed worker ends all upgrades that wait for it; forgetting it lets the next call start
    // another.
    worker = undefined
    for (const { end } of running.values()) end(message || 'The API document could not be read.')
    running.clear()
  })
  return started
}

/** Reads, checks and upgrades a document away from the interface. */
function upgradeInWorker(input: unknown): Promise<unknown> {
  worker ??= startWorker()
  const sending = inSteps(send(worker, ++lastId, input))
  return new Promise((resolve, reject) => {
    const upgrade: Upgrade = {
      end: (error) => (error === undefined ? resolve(upgrade.document) : reject(new Error(error))),
    }
    // Nothing is awaited since `++lastId`, so this is still the same id, and no answer can be
    // handled before the entry exists.
    running.set(lastId, upgrade)
    sending.catch(reject)
  })
}

/** To hand over a large document at once would hold up the page. */
function* send(target: Worker, id: number, input: unknown): Steps<void> {
  const post = (request: UpgradeRequest) => target.postMessage(request)
  // Anything but an object, such as a text, goes whole in a single message.
  if (!isRecord(input)) return post({ id, input })
  for (const part of cutDocument(input)) {
    post({ id, part })
    yield
  }
  // A message with neither part nor input tells that the parts are complete.
  post({ id })
}

async function load(input: unknown, autoUpgrade: boolean): Promise<ApiReference> {
  try {
    const document = autoUpgrade ? await upgradeInWorker(input) : input
    // By now the upgrade is done or unwanted, so it is switched off here.
    return await loadApiReference(document, { autoUpgrade: false })
  } catch (error) {
    return failedReference(error)
  }
}

/** The last two texts: several viewers may show the same one. */
const recent = new Map<string, Promise<ApiReference>>()

export function loadReferenceDocument(input: unknown, autoUpgrade: boolean): Promise<ApiReference> {
  if (typeof input !== 'string') return load(input, autoUpgrade)
  const key = `${autoUpgrade}:${input}`
  const loading = recent.get(key) ?? load(input, autoUpgrade)
  // A map keeps the order of insertion, so setting the key anew makes it the latest: after texts
  // A, B, A, C the first key is B, which is dropped, and A and C remain.
  recent.delete(key)
  recent.set(key, loading)
  if (recent.size > 2) recent.delete(recent.keys().next().value!)
  loading.then(({ error }) => {
    // A text that failed is read anew the next time.
    if (error && recent.get(key) === loading) recent.delete(key)
  })
  return loading
}
