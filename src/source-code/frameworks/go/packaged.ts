import type { Knowledge, Native } from '../../program/natives'
import { unknown } from '../../program/values'
import { anything, binary, each, integer, string } from '../../types/basics'

// Handlers that packages bring: `http.Handle("/metrics", promhttp.Handler())`.

const replies =
  (mediaType: string, schema: typeof string): Native =>
  ({ tracer }) => {
    tracer.contract.reply({ schema, mediaType })
    tracer.contract.path.isWhole = true
    return unknown
  }

/** A profile, which takes these numbers. */
const profile =
  (...names: string[]): Native =>
  (call) => {
    for (const name of names) {
      const asked = call.tracer.contract.query.get(name)
      asked.becomes(integer)
      asked.required = false
    }
    return replies('application/octet-stream', binary)(call)
  }

/** The counters to look up are all of the query, or of the body. */
const symbol: Native = (call) => {
  const { contract } = call.tracer
  if (contract.method === 'POST') {
    contract.bodyTypes.clear()
    const body = contract.bodyAs('text/plain')
    body.members.clear()
    body.schema = string
  } else contract.gaps.add('query-unknown')
  return replies('text/plain', string)(call)
}

export const packagedHandlers: NonNullable<Knowledge['calls']> = {
  'pprof.Index': replies('text/html', string),
  'pprof.Cmdline': replies('text/plain', string),
  'pprof.Symbol': symbol,
  ...each('pprof.Profile pprof.Trace', profile('seconds')),
  'pprof.Handler()': profile('debug', 'gc', 'seconds'),
  ...each('promhttp.Handler() promhttp.HandlerFor()', replies('text/plain', string)),
  'expvar.Handler()': replies('application/json', { type: 'object', additionalProperties: anything }),
  'http.FileServer()': replies('application/octet-stream', binary),
}
