/*
 * Hands each message to one request handler and posts back its answer, if any.
 */
import { createRequestHandler, type EngineRequest } from './engine/worker-protocol'

const handle = createRequestHandler()

addEventListener('message', ({ data }: MessageEvent<EngineRequest>) => {
  const answer = handle(data)
  if (answer) postMessage(answer)
})
