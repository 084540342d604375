import { named } from '../code'
import type { Given, Knowledge, Native } from '../program/natives'
import { plainTextOf, text } from '../program/values'

// A setting is taken to have the default value that the code gives it.

const usualNames = /^(?:default|default_value|default_value_t)$/

/** `#[serde(default = "default_prefix")]` names a function that says it. */
const usualOf: Given = ({ args }, tracer, module) => {
  const said = args.find(({ name }) => usualNames.test(name ?? ''))?.value
  const maker = said?.is === 'text' ? module.scope.names.get(said.value) : undefined
  const value = maker?.is === 'function' ? tracer.call(maker, [], module) : undefined
  return plainTextOf(value)?.startsWith('/') ? value : undefined
}

/** `#[arg(long, default_value = "/api")]` */
const usualText: Given = ({ args }) => {
  const said = args.find(({ name }) => usualNames.test(name ?? ''))?.value
  return said?.is === 'text' && said.value.startsWith('/') ? text(said.value) : undefined
}

/** `Args::parse()` gives one of those. */
const parsed: Native = ({ self, tracer }) =>
  self?.is === 'type' ? tracer.instance({ type: named(self.code.name), module: self.module }) : self

export const rustSettings: Knowledge = {
  calls: { 'any.parse': parsed },
  given: { serde: usualOf, arg: usualText, clap: usualText, structopt: usualText, envconfig: usualText },
}
