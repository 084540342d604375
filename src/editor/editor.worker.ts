import { createRequestHandler, type EngineRequest } from './engine/worker-protocol'

const handle = createRequestHandler()

addEventListener('message', ({ data }: MessageEvent<EngineRequest>) => postMessage(handle(data)))
