import type { Knowledge, Native, Tracing } from '../../program/natives'
import type { Module } from '../../program/values'
import { isTestFile } from '../../test-files'
import { each } from '../../types/basics'
import { choicesAsText, omits } from '../../types/csharp'
import { schemasOf } from '../../types/schemas'

/** `.AddJsonOptions(options => …)` says how the program writes all that it answers. */
export const noteJson: Native = ({ tracer, args, self }) => {
  const configure = args.find((one) => one.is === 'function')
  if (configure?.is !== 'function') return self
  const { code, scope } = configure
  const own = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  const source = [own, ...sharedIn(tracer, scope.module, own)].join('\n')
  const choices = choicesAsText(source)
  const spelling = spellingIn(source)
  const { habits } = schemasOf(tracer)
  if (choices !== undefined) habits.choices = choices
  if (spelling !== undefined) habits.spelling = spelling
  habits.omits ??= omits(source)
  return self
}

/** Where a method of the program's own hands on those options, only their names show what they are for. */
export function noteJsonElsewhere(tracer: Tracing): void {
  const { habits } = schemasOf(tracer)
  if (habits.choices !== undefined && habits.omits) return
  for (const path of tracer.program.paths) {
    if (!path.endsWith('.cs') || isTestFile(path)) continue
    const source = tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    if (!/\boptions\.JsonSerializerOptions\b/.test(source)) continue
    const choices = /Converters\.Add\(/.test(source) ? choicesAsText(source) : undefined
    habits.choices ??= choices
    habits.omits ??= omits(/\bJsonSerializerOptions\.DefaultIgnore.*/.exec(source)?.[0] ?? '')
  }
}

function spellingIn(source: string): string | undefined {
  // Without a naming policy, properties keep their names from the code.
  if (/\bPropertyNamingPolicy\s*=\s*null\b|new DefaultContractResolver\(\)\s*[;,)]/.test(source)) return ''
  const [, how] = /\bPropertyNamingPolicy\s*=\s*JsonNamingPolicy\.(Snake|Kebab)CaseLower\b/.exec(source) ?? []
  if (how) return `${how.toLowerCase()}${how === 'Snake' ? '_' : '-'}case`
  return /\bSnakeCaseNamingStrategy\b/.test(source) ? 'snake_case' : undefined
}

/** Options that a class of the program keeps for all: `JsonDefaults.PascalCase`, and those that it makes them of. */
function* sharedIn(tracer: Tracing, module: Module, source: string, depth = 0): Generator<string> {
  // `options.JsonSerializerOptions.ConfigureForShop()`, which the program adds to the options
  for (const [, name = ''] of depth < 3 ? source.matchAll(/\.([A-Z]\w*)\(/g) : []) {
    for (const { code, scope } of tracer.names.extensions(module, name)) {
      const [{ type } = {}] = code.parameters
      if (type?.is !== 'named' || !/^Json\w*(?:Options|Settings)$/.test(type.name)) continue
      const text = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
      yield text
      yield* sharedIn(tracer, scope.module, text, depth + 1)
    }
  }
  // `ConfigureJson(registry, options.JsonSerializerOptions)`, of the same class
  for (const [, name = ''] of depth < 3
    ? source.matchAll(/(?<![.\w])([A-Z]\w*)\([^;]{0,200}?\bJsonSerializerOptions\b/g)
    : []) {
    for (const { code } of module.types.values())
      for (const method of code.methods.filter((one) => one.name === name)) {
        const text = tracer.program.excerpt(module.path, method.line, method.lastLine)
        yield text
        yield* sharedIn(tracer, module, text, depth + 1)
      }
  }
  for (const [, owner = '', member = ''] of source.matchAll(/\b([A-Z]\w*)\.(\w+)/g)) {
    const type = tracer.names.find(module, owner, 'type')
    if (type?.is !== 'type') continue
    const { line, lastLine } = type.code
    const whole = tracer.program.excerpt(type.module.path, line, lastLine)
    const names = new Set([member])
    for (const name of names) {
      const method = type.code.methods.find((one) => one.name === name)
      const text = method
        ? tracer.program.excerpt(type.module.path, method.line, method.lastLine)
        : textOfMember(whole, name)
      if (names.size > mostShared) return
      yield text
      for (const [other] of text.matchAll(/\b_?[a-zA-Z]\w*Options\b/g)) names.add(other)
    }
  }
}
const mostShared = 10

/** What a field or a property of a class is set to. */
function textOfMember(source: string, name: string): string {
  const start = new RegExp(`\\b${name}\\s*=>?`).exec(source)
  if (!start) return ''
  let depth = 0
  for (let at = start.index; at < source.length; at++) {
    const sign = source.charAt(at)
    if (sign === '{') depth++
    else if (sign === '}') depth--
    else if (sign === ';' && depth <= 0) return source.slice(start.index, at)
  }
  return source.slice(start.index)
}

export const json: Knowledge['calls'] = each(
  'any.AddJsonOptions any.AddNewtonsoftJson any.ConfigureHttpJsonOptions',
  noteJson,
)
