import type { Knowledge, Native } from '../../program/natives'
import { outside, unknown } from '../../program/values'
import { anything, binary, each, string } from '../../types/basics'

// Handlers that packages bring: `http.Handle("/metrics", promhttp.Handler())`.

const replies =
  (mediaType: string, schema: typeof string): Native =>
  ({ tracer }) => {
    tracer.contract.reply({ schema, mediaType })
    tracer.contract.path.isWhole = true
    return unknown
  }

const made =
  (path: string): Native =>
  () =>
    outside(path)

export const packagedHandlers: NonNullable<Knowledge['calls']> = {
  'pprof.Index': replies('text/html', string),
  ...each('pprof.Cmdline pprof.Symbol', replies('text/plain', string)),
  ...each('pprof.Profile pprof.Trace', replies('application/octet-stream', binary)),
  'pprof.Handler': made('pprof.Profile'),
  ...each('promhttp.Handler promhttp.HandlerFor', made('promhttp.Metrics')),
  'promhttp.Metrics': replies('text/plain', string),
  'expvar.Handler': made('expvar.Variables'),
  'expvar.Variables': replies('application/json', { type: 'object', additionalProperties: anything }),
  'http.FileServer': made('http.FileServer.Files'),
  'http.FileServer.Files': replies('application/octet-stream', binary),
}
