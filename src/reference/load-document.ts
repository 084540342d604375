import { inSteps } from '../base/steps'
import { readJson } from '../openapi/read-json'
import { type ApiReference, failedReference, loadApiReference } from './model/load-api-reference'
import type { UpgradeAnswer, UpgradeRequest } from './upgrade.worker'

let worker: Worker | undefined
let lastId = 0
const waiting = new Map<number, (answer: UpgradeAnswer) => void>()

function startWorker(): Worker {
  const started = new Worker(new URL('./upgrade.worker.ts', import.meta.url), {
    type: 'module',
    name: 'api-reference',
  })
  started.addEventListener('message', ({ data }: MessageEvent<UpgradeAnswer>) => {
    waiting.get(data.id)?.(data)
    waiting.delete(data.id)
  })
  started.addEventListener('error', ({ message }) => {
    worker = undefined
    for (const [id, answer] of waiting)
      answer({ id, error: message || 'The API document could not be read.' })
    waiting.clear()
  })
  return started
}

/** Reads, checks and upgrades a document away from the interface. */
function upgradeInWorker(input: unknown): Promise<unknown> {
  worker ??= startWorker()
  const request: UpgradeRequest = { id: ++lastId, input }
  worker.postMessage(request)
  return new Promise((resolve, reject) => {
    waiting.set(request.id, (answer) =>
      'json' in answer ? resolve(inSteps(readJson(answer.json))) : reject(new Error(answer.error)),
    )
  })
}

async function load(input: unknown, autoUpgrade: boolean): Promise<ApiReference> {
  try {
    const document = autoUpgrade ? await upgradeInWorker(input) : input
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
  recent.delete(key)
  recent.set(key, loading)
  if (recent.size > 2) recent.delete(recent.keys().next().value!)
  loading.then(({ error }) => {
    // A text that failed is read anew the next time.
    if (error && recent.get(key) === loading) recent.delete(key)
  })
  return loading
}
