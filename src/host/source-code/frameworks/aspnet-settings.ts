import { load } from 'js-yaml'
import { isRecord, recordOf } from '../../../base/record'
import type { Knowledge, Native, Property } from '../program/natives'
import type { Program } from '../program/program'
import { plainTextOf, text } from '../program/values'

// `configuration["Api:Prefix"]` is said in `appsettings.json`.

const file = /(?:^|\/)appsettings\.json$/

function tryJson(source: string): unknown {
  try {
    // People write comments into it, which the framework allows.
    return load(source.replace(/^\s*\/\/.*$/gm, ''), { json: true })
  } catch {
    return undefined // somebody is writing it
  }
}

function settingNamed({ settings }: Program, name: string): string | undefined {
  for (const [path, source] of settings) {
    if (!file.test(path)) continue
    let found = tryJson(source)
    for (const part of name.split(':')) {
      const key = Object.keys(recordOf(found)).find((one) => one.toLowerCase() === part.toLowerCase())
      found = key === undefined ? undefined : recordOf(found)[key]
    }
    if (found !== undefined && !isRecord(found)) return String(found)
  }
  return undefined
}

const item: Property = (_, { program }, name) => {
  const said = settingNamed(program, name)
  return said === undefined ? undefined : text(said)
}

/** `configuration.GetValue<string>("Api:Prefix", "api")` */
const getValue: Native = ({ tracer, args }) => {
  const name = plainTextOf(args[0])
  const said = name === undefined ? undefined : settingNamed(tracer.program, name)
  return said === undefined ? args[1] : text(said)
}

const holders = [
  'IConfiguration',
  'IConfigurationRoot',
  'ConfigurationManager',
  'WebApplication.Configuration',
  'WebApplicationBuilder.Configuration',
  'WebApplication.CreateBuilder().Configuration',
]

export const settings: Knowledge = {
  calls: Object.fromEntries(holders.map((name) => [`${name}.GetValue`, getValue])),
  members: Object.fromEntries(holders.map((name) => [`${name}.*`, item])),
}
