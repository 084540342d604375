/*
 * Walks the syntax tree of one Go source and builds its `SourceCode`: the package name, the
 * imports and a body of statements. `readGo` hands each top-level node to `statement`, which
 * recurses through `block`, `expression` and `functionCode`, since functions hold statements and
 * expressions can hold functions. Many Go idioms are recognised by their shape on the way and
 * rewritten into plainer forms, such as a counting loop into an `each`. Unknown statements yield
 * nothing, while unknown expressions keep their parts. `withChoices` must come last, because it
 * needs the finished body to match constants to their types.
 */
import {
  type Expression,
  type Field,
  type FunctionCode,
  type Import,
  nothing,
  type SourceCode,
  type Statement,
  type Type,
  type TypeCode,
} from '../code'
import type { Syntax } from '../syntax'
import { isPublic, membersOf, parametersOf, resultType, type, typeNames } from './go-types'
import {
  added,
  binary,
  branches,
  docsOf,
  emptyFunction,
  emptyType,
  isOneOf,
  maybe,
  numberOf,
  unescaped,
} from './reading'

/** Other programs read these: they tell them how to put this one together, and do nothing themselves. */
const isAside = /^\/\/go:build (?:wireinject|ignore|tools)\b/

export function readGo(root: Syntax): SourceCode {
  // One such comment among the top-level nodes empties the whole result, even the package name.
  if (root.children.some((one) => one.type === 'comment' && isAside.test(one.text))) {
    return { space: '', imports: [], body: [] }
  }
  const docs = docsOf(root.children, () => true)
  // A group keeps its specs in a list node and a single import holds its spec directly, hence the
  // fallback to the node itself.
  const imports = root
    .every('import_declaration')
    .flatMap((node) => (node.first('import_spec_list') ?? node).every('import_spec'))
    .map(importOf)
  return {
    space: root.first('package_clause')?.children[0]?.text ?? '',
    imports,
    body: withChoices(root.children.flatMap((node) => statement(node, docs.get(node)))),
  }
}

/** `type Level string` with constants of that type is an enumeration. */
function withChoices(body: Statement[]): Statement[] {
  return body.map((one) => {
    if (one.is !== 'type' || one.code.type?.is !== 'named' || one.code.type.name !== 'string') return one
    const { code } = one
    // The whole body is searched, so the constants may stand before or after the type, and in
    // several declarations. Only text values count: `const Low Level = "low"` adds the field `Low`
    // with the value `low`.
    const fields = body.flatMap((other): Field[] => {
      if (other.is !== 'let' || other.type?.is !== 'named' || other.type.name !== code.name) return []
      return typeof other.to === 'string' && other.value?.is === 'text'
        ? [{ name: other.to, value: other.value, marks: [] }]
        : []
    })
    // Without matching constants the type stays the alias it was. The constants themselves remain
    // in the body either way.
    return fields.length > 0 ? { is: 'type', code: { ...code, sort: 'enum', fields } } : one
  })
}

/** The name of a package that is imported without an alias: `…/chi/v5` and `…/yaml.v3` are chi and yaml. */
export const packageName = (from: string): string =>
  from
    .replace(/\/v\d+$/, '')
    .replace(/\.v\d+$/, '')
    .split('/')
    .at(-1)!

function importOf(node: Syntax): Import {
  const from = node.get('path')?.text.slice(1, -1) ?? ''
  const name = node.get('name')?.text
  const { line } = node
  // A dot import brings the names in without a prefix, so there is no local name to record and `*`
  // stands in its place.
  if (name === '.') return { local: '*', imported: '*', from, line }
  return { local: name ?? packageName(from), imported: '*', from, line }
}

/**
 * One capitalised name in brackets after another, each with an optional package:
 * `container.All[RouteApi]` matches, `Handlers[i]` does not, as `i` is lower case.
 */
const isGeneric = /^(?:\w+\.)?[A-Z]\w*\[(?:\w+\.)?[A-Z]\w*\]$/
const isBasic = /^(?:u?int\w*|float\d+|complex\d+|string|bool|byte|rune|any|error)$/

/**
 * Statement lists are flattened into the result. One node may give several statements or none, so
 * the result can differ in length from the children.
 */
const block = (node: Syntax | undefined): Statement[] =>
  (node?.children ?? []).flatMap((child) =>
    child.type === 'statement_list' ? block(child) : statement(child),
  )

/**
 * The grammar wraps expressions in a list in some places and leaves a lone one bare in others.
 * This gives an array either way, and an empty one for a missing node.
 */
const partsOf = (node: Syntax | undefined): Syntax[] =>
  node?.type === 'expression_list' ? [...node.children] : node ? [node] : []

/** `route, ok := routes[path]`, `user, ok := found.(User)`: the value itself, and whether there is one. */
const isOneOrNone = (names: readonly string[], { is }: Expression) =>
  names.length === 2 && (is === 'item' || is === 'typed')

/** `any(value)` */
const isForgotten = (one: Expression): boolean =>
  one.is === 'call' && one.to.is === 'name' && one.to.name === 'any'

/** `x, err := f()` takes a result apart; `x, y := 1, 2` are two of them. */
function declared(names: string[], values: Expression[], type?: Type): Statement[] {
  const [first] = values
  if (names.length > 1 && values.length === 1 && first) {
    // For `user, ok := found.(User)`, `user` gets the typed value and `ok` a boolean that points
    // back to `user`, with `fits` noting which type was tested. If the first name is `_` there is
    // nothing to point to, so the value itself is used as the part.
    return isOneOrNone(names, first)
      ? [
          { is: 'let', to: names[0]!, value: first },
          {
            is: 'let',
            to: names[1]!,
            value: {
              is: 'other',
              parts: names[0] === '_' ? [first] : [{ is: 'name', name: names[0]! }],
              gives: 'boolean',
              isThere: true,
              ...(first.is === 'typed' && {
                fits: { of: first.of, types: [first.type], isGiven: isForgotten(first.of) },
              }),
            },
          },
        ]
      : [{ is: 'let', to: { items: names }, value: first }]
  }
  // Names and values pair up by position. A name without a value, as in `var x int`, keeps just
  // its type.
  return names.map((to, index): Statement => {
    const value = values[index]
    return { is: 'let', to, ...(type && { type }), ...(value && { value }) }
  })
}

/**
 * Gives a list because one Go statement may become several, as an assignment to many targets does,
 * or none when its kind is not handled.
 */
function statement(node: Syntax, doc?: string): Statement[] {
  switch (node.type) {
    case 'function_declaration':
    case 'method_declaration':
      return [{ is: 'function', code: functionCode(node, doc) }]
    case 'type_declaration': {
      const docs = docsOf(node.children, () => true)
      return node.every('type_spec', 'type_alias').map((one): Statement => {
        // A type in a group uses its own comment first and falls back to the one above the whole
        // declaration.
        return { is: 'type', code: typeCode(one, docs.get(one) ?? doc) }
      })
    }
    case 'const_declaration':
    case 'var_declaration': {
      const specs = (node.first('var_spec_list') ?? node).every('const_spec', 'var_spec')
      // Carried from spec to spec: once `iota` has been seen, later specs without a value take
      // their number and type from here. A spec with another value ends the run.
      let counts: { from: number; noted: Syntax | undefined } | undefined
      return specs.flatMap((one, index) => {
        const said = one.get('value')
        // `const (None Level = iota; Reader; Writer)`: those that say nothing count on.
        const start = /^iota(?: ?\+ ?(\d+))?$/.exec(said?.text ?? '')
        // `iota` is the position in the group, so the value is `from + index`, wherever the run
        // starts. With `iota + 1` first, `from` is 1: index 0 gives 1 and the silent spec at index
        // 1 gives 2.
        if (start) counts = { from: Number(start[1] ?? 0), noted: one.get('type') }
        else if (said) counts = undefined
        const noted = one.get('type') ?? counts?.noted
        const found = declared(
          one.all('name').map(({ text }) => text),
          counts ? [numberOf(String(counts.from + index))] : partsOf(said).map(expression),
          noted && type(noted),
        )
        return one.type === 'const_spec' ? found.map((part) => ({ ...part, fixed: true })) : found
      })
    }
    case 'short_var_declaration':
      return declared(
        partsOf(node.get('left')).map(({ text }) => text),
        partsOf(node.get('right')).map(expression),
      )
    case 'assignment_statement': {
      const left = partsOf(node.get('left'))
      const values = partsOf(node.get('right')).map(expression)
      if (left.length > 1 && values.length === 1) {
        // `s.router, err = newRouter()`: what is taken apart goes on to where it belongs.
        const parts = left.map(({ text }) => `${text} =`)
        // First the parts are stored under made-up names such as `s.router =`, which cannot clash
        // with a Go name because of the space and the sign. Then each target is set from its own
        // part, and `_` gets no such step.
        return [
          ...declared(parts, values),
          ...left.flatMap((one, index): Statement[] =>
            one.text === '_'
              ? []
              : [{ is: 'set', to: expression(one), value: { is: 'name', name: parts[index]! } }],
          ),
        ]
      }
      const operator = node.get('operator')?.text
      return left.map((one, index) => {
        const to = expression(one)
        return { is: 'set', to, value: added(operator, to, values[index] ?? nothing) }
      })
    }
    case 'expression_statement':
      return [{ is: 'do', value: expression(node.children[0]) }]
    case 'go_statement':
    case 'defer_statement':
      return [{ is: 'do', value: expression(node.children[0]) }]
    case 'return_statement': {
      const values = partsOf(node.children[0]).map(expression)
      // Several values are returned as one list. A bare `return` has no value here, and
      // `withResults` relies on that to fill in the named results.
      return [{ is: 'return', value: values.length > 1 ? { is: 'list', items: values } : values[0] }]
    }
    case 'if_statement': {
      const alternative = node.get('alternative')
      const start = node.get('initializer')
      // The alternative is either a plain block or, for `else if`, another if statement, which
      // goes through `statement` again and so nests.
      const branch = branches(
        expression(node.get('condition')),
        block(node.get('consequence')),
        alternative && (alternative.type === 'block' ? block(alternative) : statement(alternative)),
      )
      // What is declared there is known only there.
      return start ? [{ is: 'block', body: [...statement(start), branch] }] : [branch]
    }
    case 'for_statement': {
      const range = node.first('range_clause')
      // A loop without `range` is tried as a count over a list first. Otherwise its body is kept
      // as something that may run.
      if (!range) return [counted(node) ?? maybe(block(node.get('body')))]
      // `for i := range paths` has one name, which leaves `to` empty; `for range paths` leaves
      // both empty.
      const names = partsOf(range.get('left')).map(({ text }) => text)
      return [
        {
          is: 'each',
          // The first name is the place, the second what stands there.
          to: names[1] ?? '',
          key: names[0] ?? '',
          over: expression(range.get('right')),
          body: block(node.get('body')),
        },
      ]
    }
    case 'expression_switch_statement':
      return [
        {
          is: 'ways',
          ways: node.every('expression_case', 'default_case').map((part) => {
            // A default case has no values and so gets no `when`. With a subject, `case 1, 2` asks
            // whether the subject is one of the two.
            const values = partsOf(part.get('value')).map(expression)
            const subject = node.get('value')
            return {
              // Without a subject each case is a test of its own.
              ...(values.length > 0 && {
                when: subject
                  ? isOneOf(expression(subject), values)
                  : { is: 'choice', of: values, holds: 'any' },
              }),
              body: block(part.first('statement_list')),
            }
          }),
        },
      ]
    case 'type_switch_statement': {
      // `switch found := value.(type) { case *Order: … }`
      const alias = partsOf(node.get('alias'))[0]?.text
      const value = expression(node.get('value'))
      // The default cases are moved behind the others, wherever they were written.
      const cases = [...node.every('type_case'), ...node.every('default_case')].map((part): Statement => {
        const types = part.children.filter((one) => one.type !== 'statement_list' && one.type !== 'comment')
        const [only, ...others] = part.type === 'type_case' ? types : []
        // Only a case with exactly one type narrows the value. For `case A, B` and for the
        // default, Go leaves the alias with the type of the original value, so it is passed on
        // unchanged.
        const found: Expression =
          only && others.length === 0 ? { is: 'typed', of: value, type: type(only) } : value
        const named: Statement[] = alias ? [{ is: 'let', to: alias, value: found }] : []
        const body = [...named, ...block(part.first('statement_list'))]
        return {
          is: 'block',
          body,
          maybe: true,
          ...(only && { fits: { of: value, types: types.map(type) } }),
        }
      })
      return [{ is: 'block', body: cases, hasCases: true }]
    }
    case 'select_statement':
      return node
        .every('expression_case', 'default_case', 'communication_case')
        .map((part) => maybe(block(part.first('statement_list'))))
    // A node the parser could not make sense of is opened like a block, so that the statements it
    // recognised inside are still read.
    case 'block':
    case 'labeled_statement':
    case 'ERROR':
      return [{ is: 'block', body: block(node) }]
    default:
      return []
  }
}

/** No type has such a name. */
const isPlace = /^(?:[a-z]|idx|index|pos|key)$/

/** `for i := 0; i < len(paths); i++` goes through them one by one, and `for i := len(guards) - 1; i >= 0; i--`, too. */
function counted(node: Syntax): Statement | undefined {
  const clause = node.first('for_clause')
  const test = clause?.get('condition')
  const isBack = test?.get('operator')?.text === '>=' && test.get('right')?.text === '0'
  // Backwards, the start value is `len(guards) - 1`, and its left side is the `len(guards)` that
  // is needed. Forwards, the limit in the test is already that call.
  const last = isBack ? partsOf(clause?.get('initializer')?.get('right'))[0]?.get('left') : undefined
  const [index, most] = [test?.get('left'), last ?? test?.get('right')]
  const over = most?.get('function')?.text === 'len' ? most.get('arguments')?.children[0] : undefined
  const step = clause?.get('update')?.text
  // The step has to name the same variable and move by one in the fitting direction: `i++` with
  // `<`, `i--` with `>= 0`. A loop with `i += 2` is refused, because it would skip elements.
  const isEach = isBack
    ? step === `${index?.text}--`
    : test?.get('operator')?.text === '<' && step === `${index?.text}++`
  if (!over || !index || !isEach) return undefined
  const body = block(node.get('body'))
  // There is no name for the element, as the body reads it through the index, such as `paths[i]`;
  // so `to` is empty and only `key` is set.
  return { is: 'each', to: '', key: index.text, over: expression(over), body, ...(isBack && { isBack }) }
}

function expression(node: Syntax | undefined): Expression {
  if (!node) return nothing
  switch (node.type) {
    case 'interpreted_string_literal':
      // Escapes are resolved here but not in the raw string below, where Go takes a backslash
      // literally.
      return { is: 'text', value: unescaped(node.text.slice(1, -1)) }
    case 'raw_string_literal':
      return { is: 'text', value: node.text.slice(1, -1) }
    case 'int_literal':
    case 'float_literal':
      return numberOf(node.text)
    case 'true':
    case 'false':
      return { is: 'constant', value: node.type === 'true' }
    case 'nil':
      return { is: 'constant', value: null }
    case 'identifier':
      return { is: 'name', name: node.text }
    case 'selector_expression':
      return { is: 'member', of: expression(node.get('operand')), name: node.get('field')?.text ?? '' }
    case 'index_expression':
      return { is: 'item', of: expression(node.get('operand')), at: expression(node.get('index')) }
    case 'call_expression': {
      const called = node.get('function')
      // Comments are dropped first, because the arguments are picked by position further down.
      const given = node.get('arguments')?.children.filter((one) => one.type !== 'comment') ?? []
      // What they make is of the type that they are given.
      if (called?.type === 'identifier' && /^(?:make|new)$/.test(called.text) && given[0]) {
        const made = type(given[0])
        // `new(Server)` is `&Server{}`.
        return called.text === 'new' && made.is === 'named' && !isBasic.test(made.name)
          ? { is: 'object', entries: [], type: made }
          : { is: 'typed', of: nothing, type: made }
      }
      // `StringVarP` takes a shorthand letter before the default, which moves the default from the
      // third place to the fourth.
      const usual = called?.get('field')?.text === 'StringVar' ? given[2] : given[3]
      // `flag.StringVar(&prefix, "prefix", "/api", "where it stands")` sets the default value.
      if (/\.StringVarP?$/.test(called?.text ?? '') && /^["`]\//.test(usual?.text ?? ''))
        return { is: 'put', to: expression(given[0]?.get('operand')), value: expression(usual) }
      // In a chain written over several lines, the line of the method name tells the calls apart
      // better than that of the whole expression.
      const line = (called?.get('field') ?? node).line
      // `container.All[RouteApi]()` looks like something in a map.
      const isOf = called?.type === 'index_expression' && isGeneric.test(called.text)
      // For such a lookalike the index is read as the type argument, and below the call goes to
      // the operand without its brackets.
      const types = isOf ? [type(called.get('index'))] : node.get('type_arguments')?.children.map(type)
      return {
        is: 'call',
        to: expression(isOf ? called.get('operand') : called),
        args: given.map((one) => ({
          value: expression(one),
          ...(one.type === 'variadic_argument' && { spread: true }),
        })),
        ...(types && { types }),
        line,
      }
    }
    case 'type_instantiation_expression':
      return expression(node.children[0])
    case 'type_conversion_expression': {
      const to = node.get('type')
      // `decode[User](r)` looks like one.
      if (to?.type === 'generic_type') {
        // Rebuilds the callee from its dotted text: `api.Decode[User](r)` splits into `api` and
        // `Decode`, and the reduce makes `Decode` a member of the name `api`. What looked like the
        // converted operand becomes the single argument.
        const called = (to.get('type')?.text ?? '').split('.')
        const [first = '', ...rest] = called
        const of = rest.reduce<Expression>((of, name) => ({ is: 'member', of, name }), {
          is: 'name',
          name: first,
        })
        const args = [{ value: expression(node.get('operand')) }]
        // `guards[i](next)` does, too.
        const given = to.get('type_arguments')?.children ?? []
        // A lone short lower-case name in the brackets is taken for an index, so `guards[i](next)`
        // calls the item of `guards` at `i` with `next`.
        const place = given.length === 1 && isPlace.test(given[0]!.text) ? given[0]!.text : undefined
        if (place) {
          const at: Expression = { is: 'name', name: place }
          return { is: 'call', to: { is: 'item', of, at }, args, line: node.line }
        }
        return { is: 'call', to: of, args, types: given.map(type), line: node.line }
      }
      const of = expression(node.get('operand'))
      // `[]byte(name)` is still that text.
      return to?.text === '[]byte' ? of : { is: 'typed', of, type: type(to) }
    }
    case 'type_assertion_expression':
      return { is: 'typed', of: expression(node.get('operand')), type: type(node.get('type')) }
    case 'composite_literal':
      return literal(node.get('body'), type(node.get('type')))
    case 'func_literal':
      return { is: 'function', code: functionCode(node) }
    case 'binary_expression': {
      const [operator, right] = [node.get('operator')?.text ?? '', node.get('right')]
      // `len(token) > 0` asks whether there is one.
      const isCount = operator === '>' && right?.text === '0'
      // `len(parts) < 2`: there are none, or one.
      const isFew = operator === '<' && /^[12]$/.test(right?.text ?? '')
      // `len(parts) < 2` becomes a test for 0 or 1. The slice cuts the candidates to the limit, so
      // `< 1` leaves only 0.
      if (isFew && node.get('left')?.text.startsWith('len('))
        return isOneOf(expression(node.get('left')), ['0', '1'].slice(0, Number(right?.text)).map(numberOf))
      return binary(isCount ? '!=' : operator, expression(node.get('left')), expression(right))
    }
    case 'unary_expression': {
      const operator = node.get('operator')?.text ?? ''
      const inner = expression(node.get('operand'))
      if (operator === '!') return { is: 'not', of: inner }
      // The address of a variable or member is marked as lent. That of a literal, as in
      // `&Server{}`, falls through and is just the literal.
      if (operator === '&' && (inner.is === 'member' || inner.is === 'name'))
        return { ...inner, isLent: true }
      // A negative number is read from the text of the whole node, so that the sign is included.
      // Other operators, such as `*` and `<-`, give their operand unchanged.
      return operator === '-' ? numberOf(node.text) : inner
    }
    case 'parenthesized_expression':
    case 'variadic_argument':
    case 'literal_element':
      return expression(node.children[0])
    case 'slice_expression': {
      const [start, end] = [node.get('start'), node.get('end')]
      // A missing start is written as 0, so that an end always comes third: `name[:3]` has the
      // arguments `name`, 0 and 3, and `name[1:]` has `name` and 1.
      const bounds = [start ? expression(start) : numberOf('0'), ...(end ? [expression(end)] : [])]
      const args = [expression(node.get('operand')), ...bounds].map((value) => ({ value }))
      return { is: 'call', to: { is: 'name', name: '[:]' }, args, line: node.line }
    }
    case 'slice_type':
    case 'map_type':
    case 'struct_type':
    case 'array_type':
    case 'pointer_type':
      return { is: 'type', type: type(node) }
    default:
      // The children are still read, so that names and calls inside an unknown expression are not
      // lost.
      return { is: 'other', parts: node.children.map(expression) }
  }
}

function literal(body: Syntax | undefined, of: Type): Expression {
  // Comments must go before the positions are counted, since values without names are keyed by
  // their index.
  const parts = (body?.children ?? []).filter((one) => one.type !== 'comment')
  // The elements of `[]User{{Name: "a"}}` leave their type out, and those of `[]*User{{Name: "a"}}` do, too.
  const each = of.is === 'list' || of.is === 'map' ? of.of : undefined
  // A pointer is looked through, so the elements of `[]*User` are built as `User` objects, just
  // like those of `[]User`.
  const inner = each?.is === 'nullable' ? each.of : each
  const value = (node: Syntax | undefined): Expression => {
    const element = node?.type === 'literal_element' ? node.children[0] : node
    // Braces without a type take the element type, and this repeats inwards: in
    // `map[string][]int{"a": {1, 2}}` the inner braces become a list of ints. With no element type
    // known, the object is of type `unknown`.
    return element?.type === 'literal_value'
      ? literal(element, inner ?? { is: 'unknown' })
      : expression(element)
  }
  if (of.is === 'list')
    return { is: 'list', items: parts.map((one) => value(one.get('value') ?? one)), type: of }
  return {
    is: 'object',
    type: of,
    entries: parts.flatMap((part, index) => {
      if (part.type !== 'keyed_element') {
        // Values without names go to the fields in their order.
        return [{ key: { is: 'constant' as const, value: index }, value: value(part) }]
      }
      const key = expression(part.get('key'))
      // In `User{Name: x}` the key is the name of a field and becomes text. In a map, a bare name
      // is a variable whose value is the key, so it stays an expression.
      const isField = key.is === 'name' && of.is !== 'map'
      return [
        { key: isField ? { is: 'text' as const, value: key.name } : key, value: value(part.get('value')) },
      ]
    }),
  }
}

function functionCode(node: Syntax, doc?: string): FunctionCode {
  const name = node.get('name')?.text ?? ''
  const receiver = node.get('receiver')?.children[0]
  const receiverType = receiver && type(receiver.get('type'))
  // Methods on `Server` and on `*Server` belong to the same type, so the pointer is taken off
  // before the name is read.
  const owner = receiverType?.is === 'nullable' ? receiverType.of : receiverType
  const result = node.get('result')
  return {
    ...emptyFunction(node, name),
    types: typeNames(node),
    parameters: parametersOf(node.get('parameters')),
    ...(result && { returns: resultType(result) }),
    body: withResults(result, bodyOf(node.get('body'))),
    ...(doc && { doc }),
    ...(owner?.is === 'named' && { receiver: { name: receiver?.get('name')?.text ?? '', type: owner.name } }),
    exported: isPublic(name),
  }
}

/**
 * Only a function literal called on the spot counts. `defer file.Close()` is not moved and stays
 * where it was written, as a plain call.
 */
const isDeferred = (node: Syntax): boolean =>
  node.type === 'defer_statement' && node.children[0]?.get('function')?.type === 'func_literal'

/** `defer func() { if !isAllowed { c.AbortWithStatus(403) } }()` runs when all else is done. */
function bodyOf(node: Syntax | undefined): Statement[] {
  // Lists are opened here rather than by `block`, because the deferred functions have to be picked
  // out as nodes before they are turned into statements. One nested in an `if` is not among these
  // nodes and stays in place.
  const all = (node?.children ?? []).flatMap((one) =>
    one.type === 'statement_list' ? [...one.children] : [one],
  )
  const body = all.flatMap((one) => (isDeferred(one) ? [] : statement(one)))
  // A closing `return` is taken off and put back at the very end, as statements after it would
  // seem out of reach.
  const end = body.at(-1)?.is === 'return' ? body.splice(-1) : []
  // Go runs deferred functions last in, first out. With A deferred before B and `return x` at the
  // end, the order becomes B, A, `return x`.
  const last = all.filter(isDeferred).reverse()
  return [...body, ...last.flatMap((one) => statement(one)), ...end]
}

/** `func make() (engine *Engine, err error) { …; return }` gives back what these names hold by then. */
function withResults(result: Syntax | undefined, body: Statement[]): Statement[] {
  const named = (result?.type === 'parameter_list' ? result.children : []).flatMap((one) =>
    one.all('name').map(({ text }) => ({ name: text, type: type(one.get('type')) })),
  )
  // Without named results a bare `return` has nothing to give back, so the body is left as it is.
  if (named.length === 0) return body
  const items = named.map(({ name }): Expression => ({ is: 'name', name }))
  const value: Expression = items.length > 1 ? { is: 'list', items } : items[0]!
  const complete = (all: Statement[]): Statement[] =>
    all.map((one): Statement => {
      // A `return` with a value of its own is kept. A bare one gives the single named result, or a
      // list of them in their order.
      if (one.is === 'return') return one.value ? one : { ...one, value }
      if (one.is === 'ways')
        return { ...one, ways: one.ways.map((way) => ({ ...way, body: complete(way.body) })) }
      // Nested bodies are searched too, but not function literals: their bare returns belong to
      // them, and `functionCode` has already completed them.
      return one.is === 'block' || one.is === 'each' ? { ...one, body: complete(one.body) } : one
    })
  // Named results exist from the start of the function, so they are declared ahead of the body,
  // with a type but no value.
  return [...named.map(({ name, type }): Statement => ({ is: 'let', to: name, type })), ...complete(body)]
}

function typeCode(node: Syntax, doc?: string): TypeCode {
  const inner = node.get('type')
  const name = node.get('name')?.text ?? ''
  // Starts out as an alias; the sort is replaced below for interfaces and structs.
  const code: TypeCode = {
    ...emptyType(node, 'alias', name),
    parameters: typeNames(node),
    exported: isPublic(name),
    ...(doc && { doc }),
  }
  if (inner?.type === 'interface_type') {
    const methods = inner.every('method_elem').map((one) => functionCode(one))
    return { ...code, sort: 'interface', methods }
  }
  // `type Level string` ends here, with `string` as its type, which is what `withChoices` looks
  // for when it makes an enumeration.
  if (inner?.type !== 'struct_type') return { ...code, type: type(inner) }
  return { ...code, sort: 'class', ...membersOf(inner) }
}
