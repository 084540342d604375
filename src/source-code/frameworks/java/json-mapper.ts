import type { FunctionCode, Type, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Module } from '../../program/values'
import { isTestFile } from '../../test-files'
import { argumentOf, markOf } from '../../types/basics'
import { goTogether, onceAround } from './modules'

// The code with which a program sets up the mapper of Jackson that writes its answers. Others, for a cache or a client, say
// nothing of these.

interface Part {
  path: string
  text: string
  /** It gives a mapper itself, and not only more for that of the framework. */
  mapper?: 'one' | 'first'
}

const mayConfigure =
  /(?:Jackson|Json|Mixin|MixIn|Mapper|Module|Mvc|Web|Config\w*|Serializ\w*|Custom\w*|Application|Bootstrap|Provider|Resolver|Factory|Server|Service|App)\w*\.java$/
const speaksOfIt =
  /\b(?:(?:get)?(?:Object|Json)Mapper(?:Customizer)?|Jackson2ObjectMapperBuilder\w*|MappingJackson\w*|JsonMapperBuilderCustomizer|SimpleModule|Json(?:Component|Mixin)|(?:FastJson|Gson)\w*Converter|EnableWebMvc|WebMvcConfigurationSupport)\b/

/** Classes that are a mapper, or tell one how to write. */
const ofMapper =
  /^(?:(?:Object|Json)Mapper|ObjectMapperCustomizer|ContextResolver|Jackson(?:Jaxb)?JsonProvider|ResteasyJackson2Provider|SimpleModule|Jackson2ObjectMapperBuilderCustomizer|JsonMapperBuilderCustomizer|BeanCreatedEventListener)$/
/** What methods give that are asked for parts of the program. */
const givesMapper = /^(?:(?:Object|Json)Mapper|Jackson2ObjectMapperBuilder)$/
const givesMore =
  /^(?:Jackson2ObjectMapperBuilderCustomizer|JsonMapperBuilderCustomizer|MappingJackson2HttpMessageConverter|HttpMessageConverters|(?:Simple|JavaTime|Jackson)?Module|HttpMessageConverter)$/
/** `void add(SimpleModule module) { module.addSerializer(…) }` */
const isTold = /^(?:(?:Object|Json)Mapper|Jackson2ObjectMapperBuilder|SimpleModule)$/
const setsConverters = /^(?:(?:configure|extend)MessageConverters|configureHttpMessageCodecs)$/
/** `bootstrap.getObjectMapper().enable(…)` */
const tellsIts = /\b(?:bootstrap|environment|env)\w*\.getObjectMapper\(\)/i

const nameOf = (type: Type | undefined) => (type?.is === 'named' ? type.name : '')

function partIn(method: FunctionCode, text: string): Omit<Part, 'path'> | undefined {
  const gives = nameOf(method.returns)
  const isBean = markOf(method, 'Bean', 'Produces', 'Singleton', 'Provides', 'Replaces') !== undefined
  if (isBean && givesMapper.test(gives)) {
    const isFirst = markOf(method, 'Primary') !== undefined || method.name === 'objectMapper'
    return { text, mapper: isFirst ? 'first' : 'one' }
  }
  const isGiven = gives === 'void' && method.parameters.some(({ type }) => isTold.test(nameOf(type)))
  const isWired =
    markOf(method, 'Autowired', 'PostConstruct', 'Inject') !== undefined && /\b[oO]bjectMapper\b/.test(text)
  const isMore = (isBean && givesMore.test(gives)) || setsConverters.test(method.name) || isWired
  return isMore || isGiven || tellsIts.test(text) ? { text } : undefined
}

/** What Spring Boot finds by itself, as the program would tell it to the mapper. */
function toldByMarks(type: TypeCode): string | undefined {
  const mixed = argumentOf(markOf(type, 'JsonMixin'), 'value', 'type')
  if (mixed)
    return (mixed.is === 'list' ? mixed.items : [mixed])
      .map((one) => `mixIn(${one.is === 'type' ? nameOf(one.type) : ''}.class, ${type.name}.class)`)
      .join('\n')
  if (markOf(type, 'JsonComponent'))
    return [type, ...type.inner].map(({ name }) => `addSerializer(new ${name}())`).join('\n')
  const isAlone =
    markOf(type, 'EnableWebMvc') ?? type.bases.some((one) => nameOf(one) === 'WebMvcConfigurationSupport')
  return isAlone ? '@EnableWebMvc' : undefined
}

/** `new MappingJackson2HttpMessageConverter(JsonUtils.newMapper())` */
const makesConverter = /\bMappingJackson2HttpMessageConverter\(/

/** `return JsonUtils.newMapper()`: what that class says of mappers. */
function meantBy({ program }: Tracing, text: string): string {
  const named = new Set([...text.matchAll(/\b([A-Z]\w*)(?=\.\w|\(\))/g)].map(([, name]) => name!))
  return [...named]
    .flatMap((name) => program.defining('java', name).flatMap((one) => one.types.get(name) ?? []))
    .map(({ code, module }) => program.excerpt(module.path, code.line, code.lastLine))
    .filter((source) => speaksOfIt.test(source))
    .join('\n')
}

const partsOf = once((tracer: Tracing): readonly Part[] => {
  const { program } = tracer
  const partsIn = (module: Module): Part[] =>
    [...module.types.values()].flatMap(({ code }) => {
      const textOf = (one: { line: number; lastLine: number }) =>
        program.excerpt(module.path, one.line, one.lastLine)
      if (code.bases.some((base) => ofMapper.test(nameOf(base))) && speaksOfIt.test(textOf(code)))
        return [{ path: module.path, text: textOf(code) }]
      const told = toldByMarks(code)
      return [
        ...(told ? [{ path: module.path, text: told }] : []),
        ...code.methods.flatMap((method) => {
          const part = partIn(method, textOf(method))
          return part
            ? // What other classes say matters where the mapper comes from there.
              [
                {
                  ...part,
                  path: module.path,
                  text:
                    part.mapper || makesConverter.test(part.text)
                      ? `${part.text}\n${meantBy(tracer, part.text)}`
                      : part.text,
                },
              ]
            : []
        }),
      ]
    })
  return program.paths.flatMap((path) => {
    const isOne =
      mayConfigure.test(path) &&
      !isTestFile(path) &&
      speaksOfIt.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    const module = isOne ? program.module(path) : undefined
    return module ? partsIn(module) : []
  })
})

/** All that the mapper is told which writes what a file answers. */
export const mapperCode = onceAround((tracer, file): string => {
  const parts = partsOf(tracer).filter(({ path }) => goTogether(tracer.program, path, file))
  const [some, first] = [
    parts.filter(({ mapper }) => mapper),
    parts.filter(({ mapper }) => mapper === 'first'),
  ]
  // Of several mappers, the one that is asked for first writes the answers.
  const chosen = some.length > 1 ? first : some
  return [...chosen, ...parts.filter(({ mapper }) => !mapper)].map(({ text }) => text).join('\n')
})
