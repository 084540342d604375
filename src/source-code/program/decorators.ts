import { type Mark, named, type TypeCode } from '../code'
import type { Following } from './following'
import { type Scope, textOf, type Value } from './values'

/** Calls what stands above classes and functions. */
export class Decorators {
  constructor(private readonly tracer: Following) {}

  /** A function may make several classes of one: what their decorators say depends on what it was handed. */
  marked(code: TypeCode, scope: Scope): TypeCode {
    const said = <Part extends { marks: Mark[] }>(part: Part): Part => ({
      ...part,
      marks: part.marks.map((mark) => ({
        ...mark,
        args: mark.args.map((arg) => {
          const value = textOf(arg.value.is === 'object' ? undefined : this.tracer.evaluate(arg.value, scope))
          return value === undefined ? arg : { ...arg, value: { is: 'text' as const, value } }
        }),
      })),
    })
    const isMarked = [code, ...code.methods].some(({ marks }) => marks.length > 0)
    return isMarked ? { ...said(code), methods: code.methods.map(said) } : code
  }

  /** `@app.get('/')` is a call with the function or class below it. Returns that, or a wrapper with its name. */
  decorate(marks: readonly Mark[], value: Value, scope: Scope): Value {
    let decorated = value
    // Once one decorator has made it a handler, those of unknown packages are not followed.
    let answers = false
    for (const mark of marks) {
      if (!mark.value) continue
      const decorator = this.tracer.evaluate(mark.value, scope)
      const isPart = decorator.is === 'outside' && decorator.data !== undefined
      answers ||= isPart
      if (answers && !isPart && decorator.is === 'outside') continue
      if (decorator.is === 'outside' || decorator.is === 'function') {
        const made = this.tracer.invoke(decorator, this.tracer.callOf([value], scope.module, mark.line))
        const isSame = made.is === 'function' && value.is === 'function' && made.code === value.code
        if (isSame && made.wraps) decorated = made
      }
    }
    return decorated
  }

  /** `@router.get('/')` may stand above a method, too; what is called with an object of its class is not known here. */
  decorateMethods({ name, methods }: TypeCode, scope: Scope): void {
    const self: Value = { is: 'instance', typed: { type: named(name), module: scope.module } }
    for (const code of methods) {
      for (const { value, line } of code.marks) {
        if (value?.is !== 'call' || value.to.is !== 'member') continue
        const decorator = this.tracer.evaluate(value, scope)
        const isRouters = decorator.is === 'outside' && decorator.data !== undefined
        // `@Route.get('/books')`, where `Route` is a class of the program's own
        if (!isRouters && decorator.is !== 'function') continue
        const method: Value = { is: 'function', code, scope, ...(!code.fixed && { self }) }
        this.tracer.invoke(decorator, this.tracer.callOf([method], scope.module, line))
      }
    }
  }
}
