/*
 * Converts the source in `workerData` and posts the result to the parent thread.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { convertSource } from '../../openapi/import/convert-source'

parentPort!.postMessage(convertSource(workerData.kind, workerData.text))
