import type { Knowledge, Native } from '../../program/natives'
import { unknown } from '../../program/values'
import { anything, binary, each, string } from '../../types/basics'

// Handlers that packages bring: `http.Handle("/metrics", promhttp.Handler())`.

const replies =
  (mediaType: string, schema: typeof string): Native =>
  ({ tracer }) => {
    tracer.contract.reply({ schema, mediaType })
    tracer.contract.path.isWhole = true
    return unknown
  }

export const packagedHandlers: NonNullable<Knowledge['calls']> = {
  'pprof.Index': replies('text/html', string),
  ...each('pprof.Cmdline pprof.Symbol', replies('text/plain', string)),
  ...each('pprof.Profile pprof.Trace pprof.Handler()', replies('application/octet-stream', binary)),
  ...each('promhttp.Handler() promhttp.HandlerFor()', replies('text/plain', string)),
  'expvar.Handler()': replies('application/json', { type: 'object', additionalProperties: anything }),
  'http.FileServer()': replies('application/octet-stream', binary),
}
