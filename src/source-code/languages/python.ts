/*
 * Turns the syntax tree of a Python module into the common form of a source file: a list of
 * statements plus the imports met on the way. One import array is created at the root and handed
 * down through the readers, which push into it, so an import inside a function or class lands
 * there too. `block` and `statement` call each other to walk the tree. Bodies of functions and
 * classes take the same path, and yields, fields and methods are then picked out of the finished
 * statements rather than out of syntax nodes.
 */
import type { Expression, Field, FunctionCode, Import, Mark, SourceCode, Statement, TypeCode } from '../code'
import type { Syntax } from '../syntax'
import { changeField } from './changed-fields'
import { argumentsOf, expression, namedType, parameter, pattern, type } from './python-expressions'
import { docText, emptyFunction, emptyType, isOneOf, maybe } from './reading'

/**
 * `imports` starts empty and is filled as a side effect of `block`, so it is complete once `body`
 * has been read.
 */
export function readPython(root: Syntax): SourceCode {
  const imports: Import[] = []
  const body = block(root, imports)
  return { space: '', imports, body }
}

/** Imports may stand anywhere; they are names of the whole file to us. */
function block(node: Syntax | undefined, imports: Import[]): Statement[] {
  return (node?.children ?? []).flatMap((child) => statement(child, imports))
}

/**
 * With an alias the whole path is kept: `import a.b as c` gives local `c` from `a.b`, while plain
 * `import a.b` gives local `a` from `a`.
 */
function importsOf(node: Syntax): Import[] {
  const { line } = node
  const from = node.get('module_name')?.text ?? ''
  if (node.type === 'import_statement') {
    return node.all('name').map((one): Import => {
      const path = (one.get('name') ?? one).text
      const alias = one.get('alias')?.text
      // `import a.b` makes the name `a`, and `a.b` is reached through it.
      return {
        local: alias ?? path.split('.')[0]!,
        imported: '*',
        from: alias ? path : path.split('.')[0]!,
        line,
      }
    })
  }
  if (node.first('wildcard_import')) return [{ local: '*', imported: '*', from, line }]
  return node.all('name').map((one) => {
    const imported = (one.get('name') ?? one).text
    return { local: one.get('alias')?.text ?? imported, imported, from, line }
  })
}

/**
 * One node may become no statement, one or several, which is why callers flatten the result.
 * `marks` is filled when a decorated definition calls back in here with its decorators.
 */
function statement(node: Syntax, imports: Import[], marks: Mark[] = []): Statement[] {
  switch (node.type) {
    case 'import_statement':
    case 'import_from_statement': {
      const own = importsOf(node)
      imports.push(...own)
      const whole = node.all('name').map((one) => (one.get('name') ?? one).text)
      const from = own[0]?.from ?? ''
      if (node.type === 'import_statement') return [{ is: 'load', from: whole }]
      // `from a import b` loads `a` and perhaps a module `a.b`, so both are listed. A relative
      // `from . import b` already ends in a dot and gives `.b`, not `..b`.
      return [
        { is: 'load', from: [from, ...whole.map((one) => `${from}${from.endsWith('.') ? '' : '.'}${one}`)] },
      ]
    }
    case 'decorated_definition':
      return statement(node.get('definition') ?? node, imports, node.every('decorator').map(mark))
    case 'function_definition':
      return [{ is: 'function', code: functionCode(node, marks, imports) }]
    case 'class_definition':
      return [{ is: 'type', code: classCode(node, marks, imports) }]
    case 'type_alias_statement':
      return [
        {
          is: 'type',
          code: { ...emptyType(node, 'alias', node.get('left')?.text ?? ''), type: type(node.get('right')) },
        },
      ]
    // A line such as `data.pop('key')` yields two statements: the call itself from
    // `fromExpression`, then the removal of the key from `removedBy`.
    case 'expression_statement':
      return node.children.flatMap((one) => [...namedType(one), ...fromExpression(one), ...removedBy(one)])
    case 'delete_statement':
      // `del a['x'], b['y']` wraps its targets in an expression list, which is opened first.
      // Targets that are not items, such as a plain name, yield nothing.
      return node.children
        .flatMap((one) => (one.type === 'expression_list' ? one.children : [one]))
        .map(expression)
        .flatMap((one) => (one.is === 'item' ? [withoutMember(one.of, one.at)] : []))
    case 'return_statement': {
      // A bare `return` has no child, so `value` stays undefined and the statement is still a
      // return.
      const value = node.children[0] && expression(node.children[0])
      // `return abort(404)` throws, and gives nothing back.
      const isRefusal = value?.is === 'call' && 'name' in value.to && value.to.name === 'abort'
      return isRefusal ? [{ is: 'do', value }, { is: 'throw' }] : [{ is: 'return', value }]
    }
    case 'raise_statement':
      return [
        node.children[0]
          ? { is: 'throw', value: expression(node.children[0]) }
          : { is: 'throw', again: true },
      ]
    // What stands after it is for the others.
    case 'continue_statement':
      // Like a raise, this counts as a way out in `returns`, so a condition that skips the rest of
      // a loop body is seen as leaving it.
      return [{ is: 'throw' }]
    case 'for_statement':
      return [
        {
          is: 'each',
          to: pattern(node.get('left')),
          over: expression(node.get('right')),
          body: block(node.get('body'), imports),
        },
      ]
    case 'if_statement':
      // The test is dropped here and the removal stands unconditionally, because the key is absent
      // afterwards on either way.
      if (onlyRemoves(node)) return block(node.get('consequence'), imports)
      return [
        {
          is: 'ways',
          ways: [node, ...node.all('alternative')].map((part) => {
            // An `else` has no condition, so its way gets no `when`; its lines are under `body`,
            // where `if` and `elif` have `consequence`.
            const test = part.get('condition')
            return {
              ...(test && { when: expression(test) }),
              body: block(part.get('consequence') ?? part.get('body'), imports),
            }
          }),
        },
      ]
    // The body may run zero times, so it is marked as something that may be passed over. The
    // condition is not read.
    case 'while_statement':
      return [maybe(block(node.get('body'), imports))]
    case 'with_statement':
      return [
        ...(node.first('with_clause')?.children ?? []).flatMap((item): Statement[] => {
          // In `with open(p) as f` the value is a pattern whose first child is the opened
          // expression and whose alias is `f`, which becomes a variable. Without an alias the
          // expression is just carried out.
          const value = item.get('value')
          const alias = value?.get('alias')
          return [
            alias
              ? { is: 'let', to: alias.text, value: expression(value?.children[0]) }
              : { is: 'do', value: expression(value) },
          ]
        }),
        ...block(node.get('body'), imports),
      ]
    case 'try_statement':
      return node.children.flatMap((part): Statement[] => {
        if (part.type === 'except_clause') return [caught(part, imports)]
        const body = block(part.type === 'block' ? part : (part.get('body') ?? part.first('block')), imports)
        // What may fail before it returns is followed by what catches that.
        if (part.type === 'block' && returns(body)) return [maybe(body)]
        // With an `except` beside it, the tried part stays a block of its own, apart from the
        // handlers. Otherwise its lines join the surrounding ones, as those of `else` and
        // `finally` do.
        return part.type === 'block' && node.first('except_clause') ? [{ is: 'block', body }] : body
      })
    case 'match_statement':
      return [
        {
          is: 'ways',
          ways: (node.get('body')?.children ?? []).map((part) => {
            const pattern = part.first('case_pattern')?.children[0]
            // `case 1 | 2` is opened into two values, so the way is taken when the subject equals
            // either. A single pattern becomes a list of one.
            const values = (pattern?.type === 'union_pattern' ? pattern.children : [pattern]).map(expression)
            return {
              ...(pattern && { when: isOneOf(expression(node.get('subject')), values) }),
              body: block(part.get('consequence'), imports),
            }
          }),
        },
      ]
    // The parser puts lines it can't fit into the grammar under an error node. Reading its
    // children keeps the statements that are still recognisable.
    case 'ERROR':
    case 'block':
      return block(node, imports)
    default:
      return []
  }
}

/** `except (NotFound, Closed) as error:` */
function caught(node: Syntax, imports: Import[]): Statement {
  // `except A as e` holds the type as the first child of a pattern, and a tuple holds several. A
  // bare `except` leaves `errors` empty and `catches` as an empty string.
  const value = node.get('value')
  const of = value?.type === 'as_pattern' ? value.children[0] : value
  const types = of?.type === 'tuple' ? of.children : of ? [of] : []
  return {
    is: 'block',
    body: block(node.first('block'), imports),
    maybe: true,
    catches: value?.get('alias')?.text ?? '',
    errors: types.map(type),
  }
}

/** `del data['key']`, which is the same as a `pop` whose result is not used */
const withoutMember = (of: Expression, at: Expression): Statement => ({
  is: 'do',
  value: { is: 'put', to: { is: 'item', of, at }, value: { is: 'name', name: 'undefined' } },
})

/** `if name in data: del data[name]`: afterwards it isn't there, whether it was before or not. */
function onlyRemoves(node: Syntax): boolean {
  // The comparison is by text. `name in data` gives key `name` and container `data`, so the body
  // must read `deldata[name]` or one of the two `pop` forms once its spaces are gone. Without a
  // match the key is undefined, and that is checked first because the templates would then contain
  // the word "undefined".
  const [, key, of] = /^(\S+) in (\S+)$/.exec(node.get('condition')?.text ?? '') ?? []
  const done = node.get('consequence')?.text.replace(/\s/g, '')
  const removing = [`del${of}[${key}]`, `${of}.pop(${key})`, `${of}.pop(${key},None)`]
  return key !== undefined && removing.includes(`${done}`) && node.all('alternative').length === 0
}

function removedBy(node: Syntax): Statement[] {
  const call = node.type === 'call' ? expression(node) : undefined
  if (call?.is !== 'call' || call.to.is !== 'member' || call.to.name !== 'pop') return []
  // A text or a name may be a key. A number, as in `items.pop(0)`, takes from a list by position
  // and is no removal of a member.
  const key = call.args[0]?.value
  return key?.is === 'text' || key?.is === 'name' ? [withoutMember(call.to.of, key)] : []
}

function fromExpression(node: Syntax): Statement[] {
  if (node.type === 'assignment') {
    const left = node.get('left')
    const right = node.get('right')
    const value = right && expression(right)
    const noted = node.get('type')
    // Attributes and items belong to something that exists already, so they are set; other targets
    // are declared with `let`. A mere annotation such as `self.x: int` has no value and yields
    // nothing.
    if (left && /^(?:attribute|subscript)$/.test(left.type)) {
      return value ? [{ is: 'set', to: expression(left), value }] : []
    }
    // `a = b = 3` sets both.
    const more = right?.type === 'assignment' ? fromExpression(right) : []
    // The inner assignment comes first: `a = b = 3` gives `b`, then `a`.
    return [
      ...more,
      { is: 'let', to: pattern(left), ...(noted && { type: type(noted) }), ...(value && { value }) },
    ]
  }
  if (node.type === 'augmented_assignment') {
    const to = expression(node.get('left'))
    return [{ is: 'set', to, value: { is: 'joined', parts: [to, expression(node.get('right'))] } }]
  }
  if (node.type === 'yield') {
    const value = expression(node)
    // `yield from rows` becomes a loop over `rows` that gives each element, which lets `gives`
    // answer 'all'. The loop variable has spaces in its name, so it can't clash with a Python
    // name.
    const [name, each] = ['one of them', node.text.startsWith('yield from')]
    const given: Statement = { is: 'give', value: each ? { is: 'name', name } : value }
    return [each ? { is: 'each', to: name, over: value, body: [given] } : given]
  }
  return [{ is: 'do', value: expression(node) }]
}

/** Whether some way through these lines ends the function. */
const returns = (body: readonly Statement[]): boolean =>
  body.some(
    (one) =>
      one.is === 'return' ||
      one.is === 'throw' ||
      (one.is === 'ways' && one.ways.some((way) => returns(way.body))) ||
      (one.is === 'block' && returns(one.body)),
  )

/** Whether a function gives something on its way: one thing, or as many as its loops find. */
function gives(body: readonly Statement[], isLoop = false): 'one' | 'all' | undefined {
  // Two yields count as 'all' even without a loop, also when they stand in different branches.
  // Functions nested in the body are not entered, so their yields don't make the outer one a
  // generator.
  const found = body.map((one) => {
    if (one.is === 'give') return isLoop ? 'all' : 'one'
    if (one.is === 'ways')
      return gives(
        one.ways.flatMap((way) => way.body),
        isLoop,
      )
    return one.is === 'each' || one.is === 'block' ? gives(one.body, isLoop || one.is === 'each') : undefined
  })
  const all = found.filter(Boolean)
  return all.length > 1 ? 'all' : all[0]
}

function mark(node: Syntax): Mark {
  const inner = node.children[0]!
  const called = inner.type === 'call'
  return {
    name: (called ? inner.get('function') : inner)?.text ?? '',
    args: called ? argumentsOf(inner.get('arguments')) : [],
    line: node.line,
    value: expression(inner),
  }
}

function docOf(body: Syntax | undefined): string | undefined {
  // Comments may stand before the docstring, but any other statement there means that there is
  // none.
  const first = body?.children.find(({ type }) => type !== 'comment')
  const text = first?.type === 'expression_statement' ? first.children[0] : undefined
  if (text?.type !== 'string') return undefined
  const lines = docText(text.text)?.split('\n') ?? []
  // Blank lines are not measured: their search gives -1, which would become the smallest indent
  // and make `slice` cut from the end.
  const indents = lines.slice(1).flatMap((line) => (line.trim() ? [line.search(/\S/)] : []))
  const indent = Math.min(...indents, 200)
  return lines.map((line, index) => (index ? line.slice(indent) : line)).join('\n') || undefined
}

function functionCode(node: Syntax, marks: Mark[], imports: Import[]): FunctionCode {
  const body = node.get('body')
  const returns = node.get('return_type')
  const doc = docOf(body)
  const statements = block(body, imports)
  const given = gives(statements)
  // The body of a generator becomes a block expression that is returned below, so callers meet
  // what it yields as its result. `gives` is set when there may be several values.
  const value: Expression = { is: 'block', body: statements, ...(given === 'all' && { gives: 'all' }) }
  return {
    ...emptyFunction(node, node.get('name')?.text ?? ''),
    parameters: (node.get('parameters')?.children ?? []).flatMap(parameter),
    types: typeParameters(node),
    ...(returns && { returns: type(returns) }),
    body: given ? [{ is: 'return', value }] : statements,
    marks,
    ...(doc && { doc }),
    exported: !/^_/.test(node.get('name')?.text ?? ''),
  }
}

/** `class Page[T: BaseModel]`, `def first[T](items: list[T])` */
const typeParameters = (node: Syntax): string[] =>
  (node.get('type_parameters')?.children ?? []).map(({ text }) => text.split(':')[0]!.trim())

function classCode(node: Syntax, marks: Mark[], imports: Import[]): TypeCode {
  const body = node.get('body')
  const code: TypeCode = {
    ...emptyType(node, 'class', node.get('name')?.text ?? ''),
    parameters: typeParameters(node),
    marks,
    exported: true,
  }
  const doc = docOf(body)
  if (doc) code.doc = doc
  for (const base of node.get('superclasses')?.children ?? []) {
    // Keywords such as `metaclass=…` are not base classes.
    if (base.type === 'keyword_argument' || base.type === 'comment') continue
    const read = type(base)
    // `Generic[T]` declares type parameters, so `T` joins those of the bracket syntax and no base
    // is added.
    if (read.is === 'named' && /^(?:typing\.)?Generic$/.test(read.name)) {
      code.parameters.push(...read.of.flatMap((one) => (one.is === 'named' ? [one.name] : [])))
    } else code.bases.push(read)
  }
  if (code.bases.some((base) => base.is === 'named' && /(?:^|\.)(?:Str|Int)?Enum$/.test(base.name))) {
    code.sort = 'enum'
  }
  // Order counts here: a part that is no function, type or plainly named variable goes to
  // `changeField` with the fields gathered so far.
  for (const part of block(body, imports)) {
    if (part.is === 'function') code.methods.push(method(part.code, code.name))
    else if (part.is === 'type') code.inner.push(part.code)
    else if (part.is === 'let' && typeof part.to === 'string') {
      // `limit = 10` without an annotation is taken as fixed, `limit: int = 10` is not. A leading
      // underscore hides the field.
      const { to: name, type: noted, value } = part
      code.fields.push({
        name,
        ...(noted && { type: noted }),
        ...(value && { value }),
        ...(!noted && { fixed: true }),
        ...(name.startsWith('_') && { hidden: true }),
        marks: [],
      } satisfies Field)
    } else changeField(code.fields, part)
  }
  // `@overload` tells of a method that stands whole below.
  code.methods = code.methods.filter(
    (one) => !isOverload(one) || code.methods.every((other) => other.name !== one.name || isOverload(other)),
  )
  return code
}

/**
 * Both `overload` and `typing.overload` match. In `classCode`, a name whose definitions are all
 * overloads keeps them, since no whole method stands for it.
 */
const isOverload = ({ marks }: FunctionCode) => marks.some(({ name }) => /(?:^|\.)overload$/.test(name))

/** `self` is not handed over by callers. */
function method(code: FunctionCode, owner: string): FunctionCode {
  // A static method has no receiver, so its first parameter is a real one and must stay.
  if (code.marks.some(({ name }) => name === 'staticmethod')) return { ...code, fixed: true }
  // The first parameter is taken off by position, whatever its name, so `cls` of a class method
  // goes the same way. A method without parameters still gets a receiver called `self`.
  const [self, ...parameters] = code.parameters
  return {
    ...code,
    parameters,
    receiver: { name: self?.name ?? 'self', type: owner },
    ...(code.marks.some(({ name }) => name === 'classmethod') && { fixed: true }),
    ...(code.marks.some(({ name }) => /(?:^|\.)(?:cached_)?property$/.test(name)) && { computed: true }),
  }
}
