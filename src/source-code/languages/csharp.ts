import {
  type Argument,
  type Entry,
  type Expression,
  type Field,
  type FunctionCode,
  type Import,
  type Mark,
  named,
  nothing,
  type Parameter,
  type SourceCode,
  type Statement,
  type Type,
  type TypeCode,
} from '../code'
import type { Syntax } from '../syntax'
import { extensionBlock } from './csharp-extensions'
import {
  binary,
  branches,
  docsOf,
  emptyFunction,
  emptyType,
  maybe,
  nameOnly,
  numberOf,
  tried,
  unescaped,
} from './reading'

export function readCSharp(root: Syntax): SourceCode {
  const code: SourceCode = { space: '', imports: [], body: [] }
  readSpace(root, code)
  return code
}

const isDoc = (text: string) => text.startsWith('///')
const isType = (node: Syntax) =>
  /^(?:class|interface|enum|record|struct|record_struct)_declaration$/.test(node.type)

function readSpace(node: Syntax, code: SourceCode): void {
  const docs = docsOf(node.children, isDoc)
  for (const part of node.children) {
    if (part.type === 'using_directive') code.imports.push(importOf(part))
    else if (part.type.endsWith('namespace_declaration')) {
      // The types of a file mostly share one namespace, and it may follow the imports or hold them.
      code.space ||= part.get('name')?.text ?? ''
      readSpace(part.get('body') ?? part, code)
    } else if (isType(part)) code.body.push({ is: 'type', code: typeCode(part, docs.get(part)) })
    else if (part.type === 'global_statement') code.body.push(...part.children.flatMap(statement))
  }
}

function importOf(node: Syntax): Import {
  const alias = node.get('name')
  const path = node.children.filter((one) => one !== alias).at(-1)?.text ?? ''
  const { line } = node
  if (!alias) return { local: '*', imported: '*', from: path, line }
  const dot = path.lastIndexOf('.')
  return { local: alias.text, imported: path.slice(dot + 1), from: path.slice(0, Math.max(dot, 0)), line }
}

const marksOf = (node: Syntax): Mark[] =>
  node
    .every('attribute_list')
    .flatMap((list) => list.every('attribute'))
    .map((one) => ({
      name: (one.get('name')?.text ?? '')
        .split('.')
        .at(-1)!
        .replace(/(?:Attribute)?(?:<.*)?$/s, ''),
      args: [
        // `[ProducesResponseType<User>(200)]`
        ...(one.get('name')?.first('type_argument_list')?.children ?? []).map(
          (of): Argument => ({ name: 'type', value: { is: 'type', type: type(of) } }),
        ),
        ...(one.first('attribute_argument_list')?.children ?? []).map((part): Argument => {
          const inner = part.children.at(-1)
          const label = part.get('name')
          if (label) return { name: label.text, value: expression(inner) }
          return inner?.type === 'assignment_expression'
            ? { name: inner.get('left')?.text ?? '', value: expression(inner.get('right')) }
            : { value: expression(inner) }
        }),
      ],
      line: one.line,
    }))

const modifiersOf = (node: Syntax) =>
  node
    .every('modifier')
    .map(({ text }) => text)
    .join(' ')

/** `@static` is called `static`: only the language's own words are written like that. */
const nameOf = (node: Syntax): string => (node.get('name')?.text ?? '').replace(/^@/, '')

function typeCode(node: Syntax, doc?: string): TypeCode {
  const sort = node.type.startsWith('enum')
    ? 'enum'
    : node.type.startsWith('interface')
      ? 'interface'
      : 'class'
  const code: TypeCode = {
    ...emptyType(node, sort, node.get('name')?.text ?? ''),
    parameters: typeNames(node),
    bases: (node.first('base_list')?.children ?? []).map((one) =>
      type(one.type === 'primary_constructor_base_type' ? one.get('type') : one),
    ),
    marks: marksOf(node),
    exported: /public|internal/.test(modifiersOf(node)),
    ...(/\babstract\b/.test(modifiersOf(node)) && { abstract: true }),
    ...(/\bpartial\b/.test(modifiersOf(node)) && { partial: true }),
    ...(doc && { doc }),
  }
  const isRecord = node.type.startsWith('record')
  const parameters = parametersOf(node.first('parameter_list'))
  const parts = node.get('body')?.children ?? []
  // `record Car(string Name) { public string Name { get; set; } = Name; }`
  const isWritten = ({ name }: Parameter) =>
    isRecord && parts.some((part) => part.type === 'property_declaration' && nameOf(part) === name)
  for (const one of parameters) {
    if (isWritten(one)) continue
    code.fields.push({
      name: one.name,
      marks: one.marks,
      ...(one.type && { type: one.type }),
      ...(one.optional && { optional: true }),
      // What a class is made with is its own affair; a record shows it.
      ...(!isRecord && { hidden: true }),
    })
  }
  const docs = docsOf(parts, isDoc)
  let count = -1
  for (const part of parts) {
    const text = docs.get(part)
    if (part.type === 'method_declaration') code.methods.push(functionCode(part, text))
    else if (part.type === 'constructor_declaration') {
      const made = functionCode(part, text)
      const before = part.first('constructor_initializer')
      const body = [...(before ? toBase(before) : []), ...made.body]
      code.methods.push({ ...made, name: 'constructor', body })
    } else if (part.type === 'property_declaration') code.fields.push(property(part, text))
    else if (part.type === 'field_declaration') code.fields.push(...fieldsOf(part))
    else if (part.type === 'enum_member_declaration') {
      const value = part.get('value') && expression(part.get('value'))
      count = value?.is === 'constant' ? Number(value.value) : count + 1
      code.fields.push({
        name: part.get('name')?.text ?? '',
        value: value ?? { is: 'constant', value: count },
        marks: marksOf(part),
      })
    } else if (part.get('name')?.text === extensionBlock) code.methods.push(...extending(part))
    else if (isType(part)) code.inner.push(typeCode(part, text))
  }
  const body = madeWith(node, code, parameters)
  if (body.length > 0) code.methods.push({ ...emptyFunction(node, 'constructor'), parameters, body })
  return code
}

/** `class Answer(object data) : Message(200) { public object Data { get; } = data; }` */
function madeWith(node: Syntax, { fields }: TypeCode, parameters: readonly Parameter[]): Statement[] {
  const above = node.first('base_list')?.first('primary_constructor_base_type')
  const filled = fields.filter(({ value, fixed, computed }) => {
    const source = value && !fixed && !computed ? JSON.stringify(value) : ''
    return parameters.some(({ name }) => source.includes(`{"is":"name","name":"${name}"}`))
  })
  if (!above && filled.length === 0) return []
  const own = (name: string): Expression => ({ is: 'member', of: { is: 'name', name: 'this' }, name })
  const put = (name: string, value: Expression): Statement => ({ is: 'set', to: own(name), value })
  return [
    ...parameters.map(({ name }) => put(name, { is: 'name', name })),
    ...filled.map(({ name, value }) => put(name, value!)),
    ...(above ? toBase(above) : []),
  ]
}

/** What stands in such a block gets the thing that it extends first. */
function extending(block: Syntax): FunctionCode[] {
  const [thing] = parametersOf(block.first('parameter_list'))
  const { parameters, methods } = typeCode(block)
  return methods.map((one) => ({
    ...one,
    types: [...parameters, ...(one.types ?? [])],
    ...(thing &&
      !one.fixed && {
        parameters: [{ ...thing, marks: [nameOnly(block, 'this')] }, ...one.parameters],
        fixed: true,
      }),
  }))
}

/** `: base(404, message)` makes what the class above holds, `: this(data, 200)` what another constructor does. */
function toBase(node: Syntax): Statement[] {
  const own: Expression = { is: 'member', of: { is: 'name', name: 'this' }, name: 'constructor' }
  const to: Expression = /^:\s*this\b/.test(node.text) ? own : { is: 'name', name: 'base' }
  const args = argumentsOf(node.first('argument_list'))
  return [{ is: 'do', value: { is: 'call', to, args, line: node.line } }]
}

function property(node: Syntax, doc?: string): Field {
  const of = type(node.get('type'))
  const modifiers = modifiersOf(node)
  const value = node.get('value')
  const accessors = (node.get('accessors')?.every('accessor_declaration') ?? []).map(({ text }) => text)
  // `{ get { return 4; } }`
  const isOnlyGet = accessors.length === 1 && /^get\s*(?:=>|\{)/.test(accessors[0]!)
  const computed = value?.type === 'arrow_expression_clause' || isOnlyGet
  const isOnlySet = accessors.length === 1 && /^set\b/.test(accessors[0]!)
  return {
    name: node.get('name')?.text ?? '',
    type: of,
    ...(value && { value: madeAs(of, computed ? value.children[0] : value) }),
    ...(computed && { computed }),
    marks: [...marksOf(node), ...(/\brequired\b/.test(modifiers) ? [nameOnly(node, 'required')] : [])],
    ...(/static|const/.test(modifiers) && { fixed: true }),
    ...((isOnlySet || (!/public/.test(modifiers) && /private|protected|internal/.test(modifiers))) && {
      hidden: true,
    }),
    ...(doc && { doc }),
  }
}

function fieldsOf(node: Syntax): Field[] {
  const declaration = node.first('variable_declaration')
  const of = type(declaration?.get('type'))
  const modifiers = modifiersOf(node)
  return (declaration?.every('variable_declarator') ?? []).map((one) => {
    const value = one.children.find((part) => part.field !== 'name')
    return {
      name: nameOf(one),
      type: of,
      ...(value && { value: madeAs(of, value) }),
      marks: marksOf(node),
      ...(/static|const/.test(modifiers) && { fixed: true }),
      // Mostly, only properties are written into JSON.
      hidden: !marksOf(node).some(({ name }) => name === 'JsonInclude'),
      ...(/\bpublic\b/.test(modifiers) && { exported: true }),
    }
  })
}

const typeNames = (node: Syntax): string[] =>
  (node.first('type_parameter_list')?.children ?? []).map((one) => one.get('name')?.text ?? one.text)

function functionCode(node: Syntax, doc?: string): FunctionCode {
  const modifiers = modifiersOf(node)
  const noted = node.get('returns') ?? node.get('type')
  const returns = noted && type(noted)
  return {
    ...emptyFunction(node, node.get('name')?.text ?? ''),
    types: typeNames(node),
    parameters: parametersOf(node.get('parameters')),
    ...(returns && { returns }),
    body: bodyOf(node.get('body'), returns),
    marks: marksOf(node),
    ...(/\bstatic\b/.test(modifiers) && { fixed: true }),
    ...(/public/.test(modifiers) && { exported: true }),
    ...(!/public|internal/.test(modifiers) && { hidden: true }),
    ...(doc && { doc }),
  }
}

/** What the function gives back whose body is read. */
const returning: (Type | undefined)[] = []

function bodyOf(node: Syntax | undefined, returns?: Type): Statement[] {
  if (!node) return []
  const isWaiting = returns?.is === 'named' && /^(?:Value)?Task$/.test(returns.name)
  returning.push(isWaiting ? returns.of[0] : returns)
  const body =
    node.type === 'block'
      ? node.children.flatMap(statement)
      : [given(node.type === 'arrow_expression_clause' ? node.children[0] : node)]
  returning.pop()
  return body
}

const given = (node: Syntax | undefined): Statement => ({
  is: 'return',
  value: node && madeAs(returning.at(-1), node),
})

const parametersOf = (node: Syntax | undefined): Parameter[] =>
  (node?.every('parameter') ?? []).map((one) => {
    const noted = one.get('type')
    const value = one.children.find(
      (part) => part.field === null && !/^(?:attribute_list|modifier)$/.test(part.type),
    )
    return {
      name: nameOf(one),
      ...(noted && { type: type(noted) }),
      ...(value && { value: expression(value), optional: true }),
      marks: [...marksOf(one), ...(/^this\b/.test(one.text) ? [nameOnly(one, 'this')] : [])],
    }
  })

const block = (node: Syntax | undefined): Statement[] =>
  node?.type === 'block' ? node.children.flatMap(statement) : node ? statement(node) : []

function declarations(node: Syntax | undefined): Statement[] {
  const noted = node?.get('type')
  const of = noted && noted.type !== 'implicit_type' ? type(noted) : undefined
  return (node?.every('variable_declarator') ?? []).map((one): Statement => {
    const items = one.first('tuple_pattern')
    const value = one.children.find((part) => part.field !== 'name' && part !== items)
    return {
      is: 'let',
      to: items ? { items: items.children.map(({ text }) => text) } : (one.get('name')?.text ?? ''),
      ...(of && { type: of }),
      ...(value && { value: madeAs(of, value) }),
    }
  })
}

/** The parts of `(id, Name: name)`. */
const partsOf = (tuple: Syntax): Syntax[] => tuple.children.flatMap((one) => one.children.at(-1) ?? [])

/** `(int id, string name) = Find();`, `(this.Id, this.Name) = (id, name);` */
function taken(left: Syntax, right: Syntax): Statement[] | undefined {
  const parts = partsOf(left)
  if (right.type === 'tuple_expression') {
    const values = partsOf(right)
    return parts.map((one, at) => ({ is: 'set', to: expression(one), value: expression(values[at]) }))
  }
  if (!parts.every((one) => /^(?:declaration_expression|identifier)$/.test(one.type))) return undefined
  const items = parts.map((one) => one.get('name')?.text ?? one.text)
  return [{ is: 'let', to: { items }, value: expression(right) }]
}

function statement(node: Syntax): Statement[] {
  switch (node.type) {
    case 'local_declaration_statement':
      return declarations(node.first('variable_declaration'))
    case 'local_function_statement':
      return [{ is: 'function', code: functionCode(node) }]
    case 'expression_statement': {
      const inner = node.children[0]
      if (inner?.type !== 'assignment_expression') return [{ is: 'do', value: expression(inner) }]
      const [left, right] = [inner.get('left'), inner.get('right')]
      return (
        (left?.type === 'tuple_expression' && right && taken(left, right)) || [
          { is: 'set', to: expression(left), value: expression(right) },
        ]
      )
    }
    case 'return_statement':
      return [given(node.children[0])]
    case 'yield_statement':
      return [{ is: 'return', value: { is: 'list', items: node.children.map(expression) } }]
    case 'throw_statement':
      return [
        node.children[0]
          ? { is: 'throw', value: expression(node.children[0]) }
          : { is: 'throw', again: true },
      ]
    case 'if_statement':
      return [
        branches(
          expression(node.get('condition')),
          block(node.get('consequence')),
          node.get('alternative') && block(node.get('alternative')),
        ),
      ]
    case 'foreach_statement':
      return [
        {
          is: 'each',
          to: node.get('left')?.text ?? '',
          over: expression(node.get('right')),
          body: block(node.get('body')),
        },
      ]
    case 'for_statement':
    case 'while_statement':
    case 'do_statement':
    case 'lock_statement':
      return [maybe(block(node.get('body')))]
    case 'using_statement':
      return [...declarations(node.first('variable_declaration')), ...block(node.get('body'))]
    case 'try_statement':
      return [
        ...tried(
          block(node.get('body')),
          node.every('catch_clause').map((one) => {
            const error = one.first('catch_declaration')
            const kind = error?.get('type')
            return {
              name: error?.get('name')?.text ?? '',
              types: [kind ? type(kind) : named('Exception')],
              body: block(one.get('body')),
            }
          }),
        ),
        ...block(node.first('finally_clause')?.first('block')),
      ]
    case 'switch_statement':
      return (node.get('body')?.children ?? []).map((part) => maybe(part.children.flatMap(statement)))
    case 'block':
    case 'ERROR':
      return [{ is: 'block', body: node.children.flatMap(statement) }]
    default:
      return isType(node) ? [{ is: 'type', code: typeCode(node) }] : []
  }
}

const argumentsOf = (node: Syntax | undefined): Argument[] =>
  (node?.every('argument') ?? []).map((one) => {
    const name = one.get('name')?.text
    const value = expression(
      one.children.filter((part) => part.field !== 'name').at(-1) ?? one.children.at(-1),
    )
    const isFilled = value.is === 'name' && /^(?:\w+:\s*)?out\s/.test(one.text)
    return {
      ...(name && one.children.length > 1 && { name }),
      value: isFilled ? { ...value, isLent: true } : value,
    }
  })

const itemsIn = (node: Syntax | undefined): Expression[] =>
  (node?.children ?? []).filter(({ type }) => type !== 'comment').map(expression)

function stringOf(node: Syntax): string {
  const text = node.text
  if (node.type === 'raw_string_literal') return text.replace(/^"{3,}\s*|\s*"{3,}$/g, '')
  return node.type === 'verbatim_string_literal'
    ? text.slice(2, -1).replaceAll('""', '"')
    : unescaped(text.slice(1, -1))
}

/** `new { Name = x, user.Id }`: names are given or taken from what stands there. */
function anonymous(node: Syntax): Entry[] {
  const entries: Entry[] = []
  const parts = node.children
  for (let at = 0; at < parts.length; at++) {
    const part = parts[at]!
    const next = parts[at + 1]
    const given = next && /^\s*=/.test(node.text.slice(part.end - node.start, next.start - node.start))
    // `new { car?.Name }` has a `Name`.
    const [key = part.text] = /[\p{L}\p{N}_]+(?=!?$)/u.exec(part.text) ?? []
    entries.push({ key: { is: 'text', value: key }, value: expression(given ? next : part) })
    if (given) at++
  }
  return entries
}

function initializer(node: Syntax): Entry[] {
  return node.children.flatMap((part): Entry[] => {
    if (part.type !== 'assignment_expression') return []
    const left = part.get('left')
    const inner = left?.first('argument', 'bracketed_argument_list')
    const key: Expression = inner
      ? expression(inner.type === 'argument' ? inner.children[0] : inner.children[0]?.children[0])
      : { is: 'text', value: left?.text ?? '' }
    return [{ key, value: expression(part.get('right')) }]
  })
}

const nameIn = (node: Syntax): string =>
  node.get('name')?.text ?? node.children.find(({ type }) => type === 'identifier')?.text ?? ''

/** `from car in cars where car.IsSold select car.Name`: what is selected for each of them. */
function queried(clauses: readonly Syntax[]): Expression {
  const [source] = clauses.flatMap((one) => (one.type === 'from_clause' ? nameIn(one) : []))
  const within = ([clause, ...rest]: readonly Syntax[]): Statement[] => {
    if (!clause) return []
    const last = clause.children.at(-1)
    const over = clause.children.find(
      ({ field, type }) => field !== 'name' && field !== 'type' && type !== 'identifier',
    )
    switch (clause.type) {
      case 'from_clause':
        return [{ is: 'each', to: nameIn(clause), over: expression(over ?? last), body: within(rest) }]
      case 'join_clause': {
        const all = clause.first('join_into_clause')
        // `join order in orders on … into theirs`
        if (all) return [{ is: 'let', to: nameIn(all), value: expression(over) }, ...within(rest)]
        return [{ is: 'each', to: nameIn(clause), over: expression(over), body: within(rest) }]
      }
      case 'let_clause':
        return [{ is: 'let', to: nameIn(clause), value: expression(last) }, ...within(rest)]
      case 'where_clause':
        return [{ is: 'do', value: expression(last) }, ...within(rest)]
      case 'select_clause':
      case 'group_clause':
        return [{ is: 'give', value: expression(clause.children[0]) }]
      default:
        return within(rest)
    }
  }
  const at = clauses.findIndex(({ type }) => type === 'group_clause')
  if (at < 0) return { is: 'block', body: within(clauses), gives: 'all' }
  // `group car by car.Color into alike select new { alike.Key }`
  const key: FunctionCode = {
    ...emptyFunction(clauses[at]!, ''),
    parameters: [{ name: source ?? '', marks: [] }],
    body: [{ is: 'return', value: expression(clauses[at]!.children[1]) }],
  }
  const grouped: Expression = {
    is: 'call',
    to: {
      is: 'member',
      of: { is: 'block', body: within(clauses.slice(0, at + 1)), gives: 'all' },
      name: 'GroupBy',
    },
    args: [{ value: { is: 'function', code: key } }],
    line: clauses[at]!.line,
  }
  const [into, ...rest] = clauses.slice(at + 1)
  const name = into?.type === 'identifier' ? into.text : into && nameIn(into)
  if (!name) return grouped
  return { is: 'block', body: [{ is: 'each', to: name, over: grouped, body: within(rest) }], gives: 'all' }
}

/** What stands before the `?` of `order?.Owner.Name`, while the rest of that is read. */
const asked: Expression[] = []

/** The types of what is read, where those are written beside it: `Car car = new(4)` */
const wanted: (Type | undefined)[] = []

function wanting(of: Type | undefined, read: () => Expression): Expression {
  wanted.push(of?.is === 'nullable' ? of.of : of)
  const value = read()
  wanted.pop()
  return value
}
const madeAs = (of: Type | undefined, node: Syntax | undefined) => wanting(of, () => expression(node))

/** Each of their parts may be the whole. */
const isEither = /^(?:conditional|switch|parenthesized|binary|implicit_object_creation)_expression$/

/** `new Car(4) { Name = "Ox" }` */
function creation(of: Type, node: Syntax): Expression {
  const given = node.first('initializer_expression')
  const args = argumentsOf(node.get('arguments') ?? node.first('argument_list'))
  const entries = given ? initializer(given) : []
  if (given && entries.length === 0 && args.length === 0)
    return { is: 'list', items: itemsIn(given), type: of }
  if (entries.length > 0) return { is: 'object', entries, type: of, ...(args.length > 0 && { args }) }
  const { name, of: types } = of.is === 'named' ? of : { name: '', of: [] }
  return {
    is: 'call',
    to: { is: 'name', name },
    args,
    makes: true,
    ...(types.length > 0 && { types }),
    line: node.line,
  }
}

function expression(node: Syntax | undefined): Expression {
  if (!node) return nothing
  if (wanted.at(-1) && !isEither.test(node.type)) return madeAs(undefined, node)
  switch (node.type) {
    case 'string_literal':
    case 'verbatim_string_literal':
    case 'raw_string_literal':
    case 'character_literal':
      return { is: 'text', value: stringOf(node) }
    case 'interpolated_string_expression':
      return {
        is: 'joined',
        parts: node.children.flatMap((part): Expression[] => {
          if (part.type === 'string_content')
            return [{ is: 'text', value: unescaped(part.text).replace(/([{}])\1/g, '$1') }]
          const inner = part.children.find(({ type }) => !/brace|clause/.test(type))
          return part.type === 'interpolation' ? [expression(inner)] : []
        }),
      }
    case 'integer_literal':
    case 'real_literal':
      return numberOf(node.text)
    case 'boolean_literal':
      return { is: 'constant', value: node.text === 'true' }
    case 'null_literal':
    case 'default_expression':
      return { is: 'constant', value: null }
    case 'identifier':
    case 'predefined_type':
    case 'this':
    case 'base':
    case 'this_expression':
    case 'base_expression':
      return { is: 'name', name: node.text }
    case 'generic_name':
      return { is: 'name', name: node.first('identifier')?.text ?? '' }
    case 'member_access_expression': {
      const name = node.get('name')
      const short = name?.type === 'generic_name' ? name.first('identifier') : name
      return { is: 'member', of: expression(node.get('expression')), name: short?.text ?? '' }
    }
    case 'conditional_access_expression': {
      const rest = node.children.at(-1)
      asked.push(expression(node.get('condition')))
      const value = expression(rest)
      asked.pop()
      return value
    }
    case 'member_binding_expression': {
      const name = node.get('name')
      const short = name?.type === 'generic_name' ? name.first('identifier') : name
      return { is: 'member', of: asked.at(-1) ?? nothing, name: short?.text ?? '', isIfThere: true }
    }
    case 'element_access_expression': {
      const at = node.get('subscript')?.children[0]?.children[0]
      const of = expression(node.get('expression'))
      const [, from, to] = /^(\d*)\.\.(\^?\d*)$/.exec(at?.text ?? '') ?? []
      if (from === undefined || to === undefined) return { is: 'item', of, at: expression(at) }
      // `path[1..]` is a part of it.
      const bounds = [from || '0', ...(to ? [to.replace('^', '-')] : [])]
      const args = [of, ...bounds.map((one): Expression => ({ is: 'constant', value: Number(one) }))]
      return {
        is: 'call',
        to: { is: 'name', name: '[:]' },
        args: args.map((value) => ({ value })),
        line: node.line,
      }
    }
    case 'invocation_expression': {
      const called = node.get('function')
      const args = argumentsOf(node.get('arguments'))
      if (called?.text === 'nameof')
        return { is: 'text', value: args[0]?.value.is === 'name' ? args[0].value.name : '' }
      const name = called?.type === 'generic_name' ? called : called?.get('name')
      const types = name?.first('type_argument_list')?.children.map(type)
      return { is: 'call', to: expression(called), args, ...(types && { types }), line: (name ?? node).line }
    }
    case 'object_creation_expression':
      return creation(type(node.get('type')), node)
    case 'implicit_object_creation_expression': {
      const of = wanted.at(-1)
      if (of?.is === 'named') return wanting(undefined, () => creation(of, node))
      return { is: 'other', parts: argumentsOf(node.first('argument_list')).map(({ value }) => value) }
    }
    case 'anonymous_object_creation_expression':
      return { is: 'object', entries: anonymous(node), type: { is: 'object', fields: [] } }
    case 'implicit_array_creation_expression':
    case 'array_creation_expression': {
      const items = itemsIn(node.first('initializer_expression'))
      // `new Car[10]`
      const made = items.length === 0 ? node.get('type') : undefined
      return { is: 'list', items, ...(made && { type: type(made) }) }
    }
    case 'query_expression':
      return queried(node.children)
    case 'element_binding_expression':
    case 'collection_expression': {
      const items = node.children.flatMap((one) => (one.text ? (one.children[0] ?? one) : []))
      // An empty one is of the type that it is put into.
      if (items.length === 0) return nothing
      const item = (one: Syntax): Expression =>
        one.text.startsWith('..') ? { is: 'spread', of: expression(one.children[0]) } : expression(one)
      return { is: 'list', items: items.map(item) }
    }
    case 'lambda_expression':
    case 'anonymous_method_expression': {
      const given = node.get('parameters')
      const code = emptyFunction(node, '')
      code.parameters =
        given?.type === 'implicit_parameter' ? [{ name: given.text, marks: [] }] : parametersOf(given)
      const noted = node.get('type')
      if (noted) code.returns = type(noted)
      code.marks = marksOf(node)
      code.body = bodyOf(node.get('body') ?? node.first('block'))
      return { is: 'function', code }
    }
    case 'conditional_expression': {
      const give = (part: string): Statement[] => [{ is: 'give', value: expression(node.get(part)) }]
      const when = expression(node.get('condition'))
      const ways = [{ when, body: give('consequence') }, { body: give('alternative') }]
      return { is: 'block', body: [{ is: 'ways', ways }] }
    }
    case 'switch_expression':
      return {
        is: 'choice',
        of: node.every('switch_expression_arm').map((arm) => expression(arm.children.at(-1))),
      }
    case 'binary_expression': {
      const [left, right] = [expression(node.get('left')), expression(node.get('right'))]
      const parts = [left, right]
      const operator = node.get('operator')?.text ?? ''
      // `page + 1` is a number, and `"page" + 1` a text.
      const isSum = operator === '+' && parts.some((one) => one.is === 'constant')
      if (isSum && !parts.some((one) => /^(?:text|joined)$/.test(one.is)))
        return { is: 'other', parts, gives: 'number' }
      return binary(operator, left, right)
    }
    case 'prefix_unary_expression':
      return node.text.startsWith('!') ? { is: 'not', of: expression(node.children[0]) } : numberOf(node.text)
    case 'is_pattern_expression': {
      const of = expression(node.get('expression'))
      const pattern = node.get('pattern')
      const isNull = /^(not\s+)?null$/.exec(pattern?.text ?? '')
      if (isNull)
        return {
          is: 'same',
          left: of,
          right: { is: 'constant', value: null },
          ...(isNull[1] && { not: true }),
        }
      const name = pattern?.get('name')
      const noted = pattern?.get('type')
      const part: Expression = name
        ? { is: 'called', name: name.text, of, ...(noted && { type: type(noted) }) }
        : of
      return { is: 'other', parts: [part], gives: 'boolean' }
    }
    // `cars.TryGetValue(id, out var car)`
    case 'declaration_expression':
      return { is: 'name', name: node.get('name')?.text ?? '' }
    case 'cast_expression':
      return { is: 'typed', of: expression(node.get('value')), type: type(node.get('type')) }
    case 'as_expression':
      return { is: 'typed', of: expression(node.get('left')), type: type(node.get('right')) }
    case 'typeof_expression':
      return { is: 'type', type: type(node.get('type')) }
    case 'throw_expression':
      return { is: 'block', body: [{ is: 'throw', value: expression(node.children[0]) }] }
    case 'await_expression':
    case 'parenthesized_expression':
    case 'with_expression':
    case 'postfix_unary_expression':
      return expression(node.children[0])
    case 'tuple_expression':
      return { is: 'list', items: partsOf(node).map(expression) }
    case 'assignment_expression':
      return { is: 'put', to: expression(node.get('left')), value: expression(node.get('right')) }
    default:
      return { is: 'other', parts: node.children.map(expression) }
  }
}

function type(node: Syntax | undefined): Type {
  if (!node) return { is: 'unknown' }
  switch (node.type) {
    case 'implicit_type':
      return { is: 'unknown' }
    case 'nullable_type':
      return { is: 'nullable', of: type(node.get('type')) }
    case 'generic_name':
      return named(node.first('identifier')?.text ?? '', node.first('type_argument_list')?.children.map(type))
    case 'qualified_name': {
      const inner = type(node.get('name'))
      return inner.is === 'named' ? named(node.text.replace(/<.*$/s, ''), inner.of) : inner
    }
    case 'array_type': {
      const of = node.get('type')
      return of?.text === 'byte' ? named('byte[]') : { is: 'list', of: type(of) }
    }
    case 'tuple_type':
      return {
        is: 'tuple',
        of: node.children.map((one) => type(one.get('type'))),
        names: node.children.map((one) => one.get('name')?.text),
      }
    default:
      return named(node.text)
  }
}
