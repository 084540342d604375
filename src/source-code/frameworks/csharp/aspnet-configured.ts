/*
 * Setup classes given to `ConfigureOptions`, or registered as the implementation of an options
 * interface, have their `Configure` and `PostConfigure` methods traced at once, as if the program
 * had called them.
 */
import type { Type } from '../../code'
import type { Call, Native } from '../../program/natives'
import { outside, type Typed, unknown } from '../../program/values'
import { each } from '../../types/basics'
import { methodOf } from '../marks'

// Classes that set up options when a program starts: `class FilterSetup : IConfigureOptions<MvcOptions>`.

function configure({ tracer, module }: Call, by: Typed | undefined): void {
  const meaning = by && tracer.meanings.of(by)
  if (meaning?.is !== 'defined') return
  for (const method of meaning.code.methods.filter(({ name }) => /^(?:Post)?Configure$/.test(name))) {
    // In `Configure(string name, MvcOptions options)` the first is unknown and the second stands
    // under the path `MvcOptions`, by which calls such as `MvcOptions.Conventions.Add` are found.
    const args = method.parameters.map(({ type }) =>
      type?.is === 'named' && /Options$/.test(type.name) ? outside(type.name) : unknown,
    )
    tracer.call(methodOf(method, meaning.code, meaning.module), args, module)
  }
}

const isForOptions = (type: Type | undefined): boolean =>
  type?.is === 'named' && /^I(?:Post)?Configure(?:Named)?Options$/.test(type.name)

export const configured: Record<string, Native> = {
  'any.ConfigureOptions': (call) => {
    configure(call, call.types[0])
    return call.self
  },
  // `services.AddTransient<IConfigureOptions<SwaggerGenOptions>, SwaggerSetup>()`
  ...each('any.AddTransient any.AddSingleton any.AddScoped', ((call) => {
    // With one type argument there is no second, and `configure` does nothing.
    if (isForOptions(call.types[0]?.type)) configure(call, call.types[1])
    return call.self
  }) as Native),
}
