import { load } from 'js-yaml'
import { isRecord, recordOf } from '../../../base/record'
import { sharedFolders } from '../program/links/paths'
import { type Knowledge, methodsOf, type Native, type Property, type Tracing } from '../program/natives'
import { type Module, oneOf, outside, plainTextOf, text, unknown, type Value } from '../program/values'

// `configuration["Api:Prefix"]` is said in `appsettings.json`.

const file = /(?:^|\/)(?:appsettings|Configuration\/App)\.json$/

function tryJson(source: string): unknown {
  try {
    // People write comments into it, which the framework allows.
    return load(source.replace(/(?:^|\s)\/\/.*$/gm, ''), { json: true })
  } catch {
    return undefined // somebody is writing it
  }
}

/** Each program has settings of its own; those beside the one that is being started hold. */
export function settingNamed({ program, found: known }: Tracing, name: string): string | undefined {
  const started = (known.get('started') as Module | undefined)?.path ?? ''
  const files = [...program.settings.keys()].filter((path) => file.test(path))
  const nearest = files.sort((one, other) => sharedFolders(other, started) - sharedFolders(one, started))
  for (const path of nearest) {
    let found = tryJson(program.settings.get(path)!)
    for (const part of name.split(':')) {
      const key = Object.keys(recordOf(found)).find((one) => one.toLowerCase() === part.toLowerCase())
      found = key === undefined ? undefined : recordOf(found)[key]
    }
    if (found !== undefined && !isRecord(found)) return String(found)
  }
  return undefined
}

/** `configuration.GetSection("Api")["Prefix"]` */
const within = (self: Value | undefined, name: string): string => {
  const one = oneOf(self)
  return one.is === 'outside' && one.path === section ? `${plainTextOf(one.args?.[0])}:${name}` : name
}
const section = 'IConfigurationSection'

const item: Property = (self, tracer, name) => {
  const said = settingNamed(tracer, within(self, name))
  return said === undefined ? undefined : text(said)
}

/** `configuration.GetValue<string>("Api:Prefix", "api")` */
const getValue: Native = ({ tracer, args, self }) => {
  const name = plainTextOf(args[0])
  const said = name === undefined ? undefined : settingNamed(tracer, within(self, name))
  return said === undefined ? args[1] : text(said)
}

const getSection: Native = ({ args, self }) => {
  const name = plainTextOf(args[0])
  return name === undefined ? undefined : outside(section, { args: [text(within(self, name))] })
}

const holders = [
  'IConfiguration',
  'IConfigurationRoot',
  'ConfigurationManager',
  'WebApplication.Configuration',
  'WebApplicationBuilder.Configuration',
  section,
]

export const settings: Knowledge = {
  calls: methodsOf(holders, { GetValue: getValue, GetSection: getSection }),
  members: {
    ...Object.fromEntries(holders.map((name) => [`${name}.*`, item])),
    // `configuration.GetSection("Api:Prefix").Value`
    [`${section}.Value`]: (self, tracer) => {
      const name = self.is === 'outside' ? plainTextOf(self.args?.[0]) : undefined
      return name === undefined ? undefined : item(unknown, tracer, name)
    },
  },
}
