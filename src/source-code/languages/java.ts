/*
 * Turns the syntax tree of one Java source into the language-neutral model of `../code`: a package
 * name, imports and type declarations. Reading goes from a type to its members and on to their
 * parameters, annotations and bodies. The bulk is done by the mutually recursive `statement`,
 * `expression` and `type`, which choose by the grammar name of a node and have a fallback for
 * kinds they don't list. No state is kept between calls, but within a type the order of members
 * counts, since static initializers work on the fields gathered so far. The model is looser than
 * Java: many loops and switch arms survive only as code that may run.
 */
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
import { changeField } from './changed-fields'
import {
  added,
  binary,
  branches,
  docsOf,
  emptyFunction,
  emptyType,
  maybe,
  numberOf,
  tried,
  unescaped,
  withLast,
} from './reading'

export function readJava(root: Syntax): SourceCode {
  const docs = docsOf(root.children, isDoc)
  return {
    space: root.first('package_declaration')?.first('scoped_identifier', 'identifier')?.text ?? '',
    imports: root.every('import_declaration').map(importOf),
    body: root.children.filter(isType).map((node) => ({ is: 'type', code: typeCode(node, docs.get(node)) })),
  }
}

const isDoc = (text: string) => text.startsWith('/**')
/**
 * Used for top-level, nested and local types alike. A kind added here also needs a look at `sort`
 * in `typeCode`, where whatever is no enum, interface or annotation counts as a class, records
 * included.
 */
const isType = (node: Syntax) =>
  /^(?:class|interface|enum|record|annotation_type)_declaration$/.test(node.type)

function importOf(node: Syntax): Import {
  const path = node.first('scoped_identifier', 'identifier')?.text ?? ''
  const { line } = node
  // With a star the path is already the whole package or class, so nothing is cut off:
  // `java.util.*` gives `java.util`.
  if (node.first('asterisk')) return { local: '*', imported: '*', from: path, line }
  // `java.util.List` splits into `List` from `java.util`. A name without a dot gives -1 here: the
  // slice from 0 keeps the whole name, and `Math.max` turns the source into an empty string
  // instead of cutting the last letter.
  const dot = path.lastIndexOf('.')
  const name = path.slice(dot + 1)
  return { local: name, imported: name, from: path.slice(0, Math.max(dot, 0)), line }
}

const marksOf = (node: Syntax): Mark[] =>
  (node.first('modifiers')?.every('annotation', 'marker_annotation') ?? []).map(mark)

const mark = (node: Syntax): Mark => ({
  name: (node.get('name')?.text ?? '').split('.').at(-1)!,
  args: (node.get('arguments')?.children ?? []).flatMap((part): Argument[] => {
    // Comments are children in the tree too and would otherwise be read as arguments.
    if (part.type.endsWith('comment')) return []
    if (part.type !== 'element_value_pair') return [{ value: expression(part) }]
    return [{ name: part.get('key')?.text ?? '', value: expression(part.get('value')) }]
  }),
  line: node.line,
})

/** `List<@Valid Car> cars` has each of them checked. */
const marksWithin = (type: Syntax | undefined): Mark[] =>
  type?.text.includes('<@Valid') ? [{ name: 'Valid', args: [], line: type.line }] : []

const modifiersOf = (node: Syntax) =>
  (node.first('modifiers')?.text ?? '').replace(/@\w+(?:\s*\((?:[^()]|\([^()]*\))*\))?/g, '')

function typeCode(node: Syntax, doc?: string): TypeCode {
  const sort = node.type.startsWith('enum')
    ? 'enum'
    : /^(?:interface|annotation)/.test(node.type)
      ? 'interface'
      : 'class'
  // Package-private types count as exported here, as only `private` prevents it. Fields and
  // methods are stricter and need `public` or an interface around them. Optional flags are left
  // out rather than set to false.
  const code: TypeCode = {
    ...emptyType(node, sort, node.get('name')?.text ?? ''),
    parameters: typeNames(node),
    marks: marksOf(node),
    exported: !/\bprivate\b/.test(modifiersOf(node)),
    ...(/\babstract\b/.test(modifiersOf(node)) && { abstract: true }),
    ...(doc && { doc }),
  }
  // Classes, enums and records hold their interfaces in a field of the node, interfaces hold
  // theirs in an `extends_interfaces` child. The superclass comes first in `bases` if there is
  // one.
  const parents = [
    ...(node.get('superclass')?.children ?? []),
    ...((node.get('interfaces') ?? node.first('extends_interfaces'))?.first('type_list')?.children ?? []),
  ]
  code.bases = parents.map(type)
  // The components of a record are its fields.
  for (const one of parametersOf(node.get('parameters'))) {
    code.fields.push({
      name: one.name,
      marks: one.marks,
      exported: true,
      ...(one.type && { type: one.type }),
    })
  }
  const body = node.get('body')
  // Enum constants sit directly in the body, but the members after their semicolon are wrapped in
  // one more node. Unwrapping it before `docsOf` runs puts both in one list, so doc comments are
  // found for either.
  const parts = (body?.children ?? []).flatMap((one) =>
    one.type === 'enum_body_declarations' ? one.children : [one],
  )
  const docs = docsOf(parts, isDoc)
  for (const part of parts) {
    const text = docs.get(part)
    if (/^(?:method|annotation_type_element)_declaration$/.test(part.type)) {
      // Annotation types have the sort `interface` too, so their elements become exported methods
      // without a modifier.
      code.methods.push(functionCode(part, text, sort === 'interface'))
    } else if (part.type === 'constructor_declaration' || part.type === 'compact_constructor_declaration') {
      // The name must follow the spread to replace the class name that Java gives a constructor.
      // `statement` turns `this(…)` into a call of the member `constructor`, so both places must
      // use the same word.
      code.methods.push({ ...functionCode(part, text), name: 'constructor' })
    } else if (part.type === 'field_declaration' || part.type === 'constant_declaration') {
      code.fields.push(...fieldsOf(part, text, part.type === 'constant_declaration'))
    } else if (part.type === 'enum_constant') {
      // `RED("r", 1)` becomes a fixed field `RED` whose value is a list of two items; a bare `RED`
      // gets an empty list.
      const args = (part.get('arguments')?.children ?? []).map(expression)
      const name = part.get('name')?.text ?? ''
      code.fields.push({ name, marks: marksOf(part), value: { is: 'list', items: args }, fixed: true })
    } else if (part.type === 'static_initializer') {
      // Each statement of a static block is handed over with the fields read up to this point.
      // Moving this out of the source order would change which fields it can find.
      for (const one of block(part.children[0])) changeField(code.fields, one)
    } else if (isType(part)) code.inner.push(typeCode(part, text))
  }
  return code
}

/**
 * One declaration can give several fields: `int a = 1, b;` yields two that share type, marks and
 * doc, with a value only on `a`. `constant` marks interface constants, which are static without
 * saying so.
 */
function fieldsOf(node: Syntax, doc: string | undefined, constant: boolean): Field[] {
  const modifiers = modifiersOf(node)
  return node.all('declarator').map((one) => ({
    name: one.get('name')?.text ?? '',
    type: type(node.get('type')),
    ...(one.get('value') && { value: expression(one.get('value')) }),
    marks: [...marksOf(node), ...marksWithin(node.get('type'))],
    ...((constant || /\bstatic\b/.test(modifiers)) && { fixed: true }),
    ...(/\btransient\b/.test(modifiers) && { hidden: true }),
    ...(/\bpublic\b/.test(modifiers) && { exported: true }),
    ...(doc && { doc }),
  }))
}

/**
 * The first child of a type parameter is its name, so `<T extends Number>` gives `T` and the bound
 * is dropped.
 */
const typeNames = (node: Syntax): string[] =>
  (node.get('type_parameters')?.children ?? []).map((one) => one.children[0]?.text ?? '')

function functionCode(node: Syntax, doc?: string, isOfInterface = false): FunctionCode {
  const modifiers = modifiersOf(node)
  // Constructors have no `type`, so `returns` stays absent for them. A method without a body gets
  // an empty list of statements from `block`.
  return {
    ...emptyFunction(node, node.get('name')?.text ?? ''),
    types: typeNames(node),
    parameters: parametersOf(node.get('parameters')),
    ...(node.get('type') && { returns: type(node.get('type')) }),
    // `boolean required() default true;` of an annotation gives that.
    body: node.get('value')
      ? [{ is: 'return', value: expression(node.get('value')) }]
      : block(node.get('body')),
    marks: marksOf(node),
    ...(/\bstatic\b/.test(modifiers) && { fixed: true }),
    ...(/\bprivate\b/.test(modifiers) && { hidden: true }),
    ...((isOfInterface || /\bpublic\b/.test(modifiers)) && { exported: true }),
    ...(doc && { doc }),
  }
}

const parametersOf = (node: Syntax | undefined): Parameter[] =>
  (node?.every('formal_parameter', 'spread_parameter') ?? []).map((one) => {
    const rest = one.type === 'spread_parameter'
    const declarator = one.first('variable_declarator')
    // In `String... names` the type has no field name of its own, so it is found by its kind, and
    // the name is inside a declarator. The result is a list of `String` with `rest` set.
    const of = type(one.get('type') ?? one.children.find((part) => /type/.test(part.type)))
    return {
      name: (one.get('name') ?? declarator?.get('name'))?.text ?? '',
      type: rest ? { is: 'list', of } : of,
      ...(rest && { rest }),
      marks: [...marksOf(one), ...marksWithin(one.get('type'))],
    }
  })

/**
 * Makes a list of whatever can stand as a body: a block gives its statements, the lone `return` of
 * `if (done) return;` a list of one, and a missing body an empty list. `ERROR` nodes are opened as
 * well, so statements the parser did recognize inside them are kept.
 */
const block = (node: Syntax | undefined): Statement[] =>
  node && /block$|_body$|ERROR/.test(node.type)
    ? node.children.flatMap(statement)
    : node
      ? statement(node)
      : []

/**
 * Returns a list because one node can give several statements, as `int a = 1, b = 2;` does, or
 * none at all.
 */
function statement(node: Syntax): Statement[] {
  switch (node.type) {
    case 'local_variable_declaration':
      return node.all('declarator').map((one): Statement => {
        const noted = node.get('type')
        const value = one.get('value')
        // `var names = new String[3]`
        const isArray = value?.type === 'array_creation_expression' && !value.get('value')
        // `var` says nothing about the type, and an array created by size has no items to tell it
        // by, so the type is taken from the creation: a list of `String`. For other values of a
        // `var` the type is left out.
        const made = isArray ? value.get('type') : undefined
        return {
          is: 'let',
          to: one.get('name')?.text ?? '',
          ...(noted?.text === 'var'
            ? made && { type: { is: 'list', of: type(made) } }
            : noted && { type: type(noted) }),
          ...(value && { value: expression(value) }),
        }
      })
    case 'expression_statement': {
      const inner = node.children[0]
      if (inner?.type === 'assignment_expression') {
        const to = expression(inner.get('left'))
        // The operator and the target go along because the result of `total += price` also depends
        // on what `total` held before, unlike that of `total = price`.
        const value = added(inner.get('operator')?.text, to, expression(inner.get('right')))
        return [{ is: 'set', to, value }]
      }
      // A switch standing as a statement goes back through `statement`, which reads its arms as
      // code that may run. `expression` would read them as values to choose from.
      return inner?.type === 'switch_expression' ? statement(inner) : [{ is: 'do', value: expression(inner) }]
    }
    case 'explicit_constructor_invocation': {
      const own = expression(node.get('constructor'))
      // `this(name, 0)`: another constructor of the same class
      const isThis = own.is === 'name' && own.name === 'this'
      // `super(name)` stays a plain call of the name `super`.
      const to: Expression = isThis ? { is: 'member', of: own, name: 'constructor' } : own
      return [
        { is: 'do', value: { is: 'call', to, args: argumentsOf(node.get('arguments')), line: node.line } },
      ]
    }
    case 'return_statement':
      // A bare `return;` keeps an undefined value. Without the check, `expression` would turn the
      // missing child into `nothing`.
      return [{ is: 'return', value: node.children[0] && expression(node.children[0]) }]
    case 'yield_statement':
      return [{ is: 'give', value: expression(node.children[0]) }]
    case 'throw_statement':
      return [{ is: 'throw', value: expression(node.children[0]) }]
    case 'if_statement':
      // The third argument stays undefined without an `else`, which differs from an empty list for
      // `else {}`. An `else if` arrives as a single nested statement.
      return [
        branches(
          expression(node.get('condition')),
          block(node.get('consequence')),
          node.get('alternative') && block(node.get('alternative')),
        ),
      ]
    case 'enhanced_for_statement':
      return [
        {
          is: 'each',
          to: node.get('name')?.text ?? '',
          over: expression(node.get('value')),
          body: block(node.get('body')),
        },
      ]
    case 'for_statement':
      // If the loop isn't a plain walk over an array or list, just its body is kept, as code that
      // may run. The start, test and update are not read then.
      return [counted(node) ?? maybe(block(node.get('body')))]
    case 'while_statement':
    case 'do_statement':
    case 'synchronized_statement':
      return [maybe(block(node.get('body')))]
    case 'try_statement':
    case 'try_with_resources_statement': {
      // These statements are used twice: `withLast` gets them together with the body, and they
      // follow once more after the whole try. Resources come before both as variables, since the
      // body refers to them.
      const last = block(node.first('finally_clause')?.children[0])
      return [
        ...(node.get('resources')?.children ?? []).map((one): Statement => {
          return { is: 'let', to: one.get('name')?.text ?? '', value: expression(one.get('value')) }
        }),
        ...tried(withLast(block(node.get('body')), last), node.every('catch_clause').map(clauseOf)),
        ...last,
      ]
    }
    case 'switch_expression':
      // The call on the switched value comes first, as Java evaluates it before any arm. Labels
      // are filtered out, so only the statements of an arm are wrapped.
      return [
        { is: 'do', value: switched(node) },
        ...(node.get('body')?.children ?? []).map((part) =>
          maybe(part.children.filter(({ type }) => type !== 'switch_label').flatMap(statement)),
        ),
      ]
    case 'block':
    case 'ERROR':
      // Keeps a nested block as one statement, while `block` flattens the body of a method or loop
      // into its owner.
      return [{ is: 'block', body: node.children.flatMap(statement) }]
    default:
      // Local classes are read like any other type. Kinds without a case, such as `break`, give
      // nothing.
      return isType(node) ? [{ is: 'type', code: typeCode(node) }] : []
  }
}

/** `for (int i = 0; i < paths.length; i++)` goes through them one by one. */
function counted(node: Syntax): Statement | undefined {
  const test = node.get('condition')
  const [index, most] = [test?.get('left'), test?.get('right')]
  // `paths.length` is a field access with a `field`, `paths.size()` a call with a `name`. Both
  // have an `object`, and that is the thing walked over.
  const isSize = /^(?:length|size)$/.test((most?.get('field') ?? most?.get('name'))?.text ?? '')
  // Removing `++` from `i++` or `++i` must leave just the index, so `i += 2` doesn't pass, nor
  // does a test with `<=`.
  const isEach =
    test?.get('operator')?.text === '<' && node.get('update')?.text.replace('++', '') === index?.text
  const over = most?.get('object')
  if (!over || !index || !isSize || !isEach) return undefined
  // No variable holds the element in such a loop, so `to` is empty and the index is given as `key`
  // instead.
  return { is: 'each', to: '', key: index.text, over: expression(over), body: block(node.get('body')) }
}

/** `switch (kind)` asks the value whether it is one of these: null fails. */
const switched = (node: Syntax): Expression => ({
  is: 'call',
  to: { is: 'member', of: expression(node.get('condition')), name: 'equals' },
  args: [],
  line: node.line,
})

/**
 * `catch (IOException | SQLException e)` gives one clause with two types.
 */
const clauseOf = (node: Syntax) => {
  const error = node.first('catch_formal_parameter')
  return {
    name: error?.get('name')?.text ?? '',
    types: (error?.first('catch_type')?.children ?? []).map(type),
    body: block(node.get('body')),
  }
}

const argumentsOf = (node: Syntax | undefined): Argument[] =>
  (node?.children ?? [])
    .filter(({ type }) => !type.endsWith('comment'))
    .map((one) => ({ value: expression(one) }))

/** `Map.of("a", b)` is a map with its members. */
function mapOf(args: Argument[]): Expression {
  // Keys are at the even places: `Map.of("a", 1, "b", 2)` takes those at 0 and 2, each with its
  // neighbour as value. A last key without a value is skipped.
  const entries = args.flatMap(({ value }, index): Entry[] => {
    const next = args[index + 1]
    return index % 2 === 0 && next ? [{ key: value, value: next.value }] : []
  })
  return { is: 'object', entries }
}

/** `new ArrayList<>() {{ add("/login"); }}`, `new HashMap<>() {{ put("a", 1); }}` */
function filledIn(body: Syntax | undefined): Expression | undefined {
  const calls = (body?.first('block')?.children ?? []).map((one) => expression(one.children[0]))
  const named = (name: string) =>
    calls.flatMap((one) =>
      one.is === 'call' && one.to.is === 'name' && one.to.name === name ? [one.args] : [],
    )
  // The initializer counts only if all of its statements are `add` calls, or all are `put` calls.
  // Two `put` calls and a loop give lengths 2 and 3, so the result is undefined and the caller
  // goes on with the ordinary creation. The checks for more than zero keep an empty block from
  // becoming an empty list.
  const [added, put] = [named('add'), named('put')]
  if (added.length > 0 && added.length === calls.length)
    return { is: 'list', items: added.flatMap(([one]) => one?.value ?? []) }
  // Flattening keeps keys at even places, as `mapOf` needs, because each `put` brings a key and a
  // value.
  return put.length > 0 && put.length === calls.length ? mapOf(put.flat()) : undefined
}

/** `CarDto::new` makes one of whatever it is given. */
function maker(node: Syntax): Expression {
  const [made] = node.children
  const name = made?.type === 'generic_type' ? made.children[0] : made
  const given = 'given'
  const code = emptyFunction(node, '')
  code.parameters = [{ name: given, rest: true, marks: [] }]
  // The reference becomes a function that passes its rest parameter on, spread, to the
  // constructor. Parameter and argument share `given`, so they can't drift apart.
  const value: Expression = {
    is: 'call',
    to: { is: 'name', name: name?.text ?? '' },
    args: [{ value: { is: 'name', name: given }, spread: true }],
    makes: true,
    line: node.line,
  }
  code.body = [{ is: 'return', value }]
  return { is: 'function', code }
}

function expression(node: Syntax | undefined): Expression {
  // Lets callers pass a child that may be missing without checking it first.
  if (!node) return nothing
  switch (node.type) {
    case 'string_literal':
      // In a text block the line break after the opening quotes is not part of the content, so it
      // is removed along with the spaces before it.
      return {
        is: 'text',
        value: node.text.startsWith('"""')
          ? node.text.slice(3, -3).replace(/^\s*\n/, '')
          : unescaped(node.text.slice(1, -1)),
      }
    case 'character_literal':
      return { is: 'text', value: unescaped(node.text.slice(1, -1)) }
    case 'decimal_integer_literal':
    case 'decimal_floating_point_literal':
      return numberOf(node.text)
    case 'true':
    case 'false':
      return { is: 'constant', value: node.type === 'true' }
    case 'null_literal':
      return { is: 'constant', value: null }
    case 'identifier':
    case 'this':
    case 'super':
      return { is: 'name', name: node.text }
    case 'type_identifier':
    case 'scoped_type_identifier':
      return { is: 'name', name: node.text }
    case 'field_access':
      return { is: 'member', of: expression(node.get('object')), name: node.get('field')?.text ?? '' }
    case 'method_reference':
      // A single child means only the type is there, as in `CarDto::new`. With two, as in
      // `Car::getName`, it is a member of the first.
      if (node.children.length === 1) return maker(node)
      return { is: 'member', of: expression(node.children[0]), name: node.children[1]?.text ?? 'new' }
    case 'array_access':
      return { is: 'item', of: expression(node.get('array')), at: expression(node.get('index')) }
    case 'method_invocation': {
      const object = node.get('object')
      const name = node.get('name')
      const args = argumentsOf(node.get('arguments'))
      // Compared by text, so this applies where the code says exactly `Map.of`. Other calls keep
      // their target and name.
      if (object?.text === 'Map' && name?.text === 'of') return mapOf(args)
      const to: Expression = object
        ? { is: 'member', of: expression(object), name: name?.text ?? '' }
        : { is: 'name', name: name?.text ?? '' }
      // The line is that of the method name: in a chain spread over several lines the node itself
      // begins where the chain does, and all its calls would share that line.
      return { is: 'call', to, args, line: (name ?? node).line }
    }
    case 'object_creation_expression': {
      const made = node.get('type')
      const name = made?.type === 'generic_type' ? made.children[0] : made
      // `new ArrayList<String>()` gives one type. The empty `<>` gives none, and `types` is left
      // out below.
      const types = made?.first('type_arguments')?.children.map(type)
      const call: Expression = {
        is: 'call',
        to: { is: 'name', name: name?.text ?? '' },
        args: argumentsOf(node.get('arguments')),
        makes: true,
        ...(types && types.length > 0 && { types }),
        line: node.line,
      }
      // Tried before the methods, since a collection filled in its initializer is better shown as
      // its contents than as a call.
      const filled = filledIn(node.first('class_body'))
      if (filled) return filled
      // `new WebMvcConfigurer() { … }` has methods of its own.
      const methods = (node.first('class_body')?.every('method_declaration') ?? []).map((one) =>
        functionCode(one),
      )
      if (methods.length === 0) return call
      // The object starts with an entry without a key, the created instance, and the methods
      // follow under their names. `new Runnable() { public void run() {} }` thus has two entries,
      // the second being `run`.
      const own = methods.map(
        (code): Entry => ({
          key: { is: 'text', value: code.name },
          value: { is: 'function', code: { ...code, hasThis: true } },
        }),
      )
      return { is: 'object', entries: [{ value: call }, ...own] }
    }
    case 'lambda_expression': {
      const given = node.get('parameters')
      const body = node.get('body')
      const code = emptyFunction(node, '')
      // Three forms end up here: `(int a) ->` with types, `(a, b) ->` with names alone, and `a
      // ->`, where the node is the name itself. Only the first can carry types and marks.
      code.parameters =
        given?.type === 'formal_parameters'
          ? parametersOf(given)
          : (given?.type === 'identifier' ? [given] : (given?.children ?? [])).map(({ text }) => ({
              name: text,
              marks: [],
            }))
      // `a -> a.name()` returns its expression without saying so, hence the added return.
      code.body = body?.type === 'block' ? block(body) : [{ is: 'return', value: expression(body) }]
      return { is: 'function', code }
    }
    case 'element_value_array_initializer':
    case 'array_initializer':
      return { is: 'list', items: argumentsOf(node).map(({ value }) => value) }
    case 'array_creation_expression':
      // `new String[] {"a"}` gives the list of its items, `new String[3]` has no initializer and
      // gives `nothing`.
      return expression(node.get('value'))
    case 'ternary_expression':
      return {
        is: 'choice',
        when: expression(node.get('condition')),
        of: [expression(node.get('consequence')), expression(node.get('alternative'))],
      }
    case 'switch_expression':
      // There is no `when`, only the possible results. An arm with an expression gives its value,
      // one with a block gives the block, whose `yield` has become a `give`; an arm that throws
      // adds no value.
      return {
        is: 'choice',
        of: (node.get('body')?.children ?? []).flatMap((rule): Expression[] => {
          const value = rule.children.find(({ type }) => type !== 'switch_label')
          if (value?.type === 'expression_statement') return [expression(value.children[0])]
          return value?.type === 'block' ? [{ is: 'block', body: block(value) }] : []
        }),
      }
    case 'binary_expression':
      return binary(
        node.get('operator')?.text ?? '',
        expression(node.get('left')),
        expression(node.get('right')),
      )
    case 'instanceof_expression': {
      // `handler instanceof HandlerMethod method`
      const [name, noted] = [node.get('name'), node.get('right')]
      const left = expression(node.get('left'))
      // With a pattern variable the value is wrapped so that the new name and its type are known;
      // a plain `instanceof` keeps just the value. Either way the whole gives a boolean.
      const of: Expression =
        name && noted ? { is: 'called', name: name.text, of: left, type: type(noted) } : left
      return { is: 'other', parts: [of, { is: 'type', type: type(noted) }], gives: 'boolean' }
    }
    case 'unary_expression':
      return node.get('operator')?.text === '!'
        ? { is: 'not', of: expression(node.get('operand')) }
        : numberOf(node.text)
    case 'cast_expression':
      return { is: 'typed', of: expression(node.get('value')), type: type(node.get('type')) }
    case 'class_literal':
      return { is: 'type', type: type(node.children[0]) }
    case 'parenthesized_expression':
      return expression(node.children[0])
    case 'assignment_expression':
      return { is: 'put', to: expression(node.get('left')), value: expression(node.get('right')) }
    case 'annotation':
    case 'marker_annotation': {
      // Annotations inside of annotations: `@ApiResponses({@ApiResponse(…)})`
      const { name, args, line } = mark(node)
      return { is: 'call', to: { is: 'name', name }, args, line }
    }
    default:
      // The children of other kinds are still read, so calls inside them are not lost.
      return { is: 'other', parts: node.children.map(expression) }
  }
}

function type(node: Syntax | undefined): Type {
  if (!node) return { is: 'unknown' }
  switch (node.type) {
    case 'generic_type': {
      // The qualifier is dropped here: `java.util.List<String>` becomes `List` with one argument.
      const name = (node.first('type_identifier', 'scoped_type_identifier')?.text ?? '').split('.').at(-1)!
      return named(name, node.first('type_arguments')?.children.map(type))
    }
    case 'array_type': {
      const of = node.get('element')
      // Arrays of `byte` and `char` keep a name of their own, such as `byte[]`, instead of
      // becoming lists of single items.
      const inner: Type = /^(?:byte|char)$/.test(of?.text ?? '')
        ? named(`${of!.text}[]`)
        : { is: 'list', of: type(of) }
      // `double[][]`
      const more = (node.get('dimensions')?.text ?? '').split('[').length - 2
      return Array.from({ length: Math.max(more, 0) }).reduce<Type>(
        (each) => ({ is: 'list', of: each }),
        inner,
      )
    }
    case 'annotated_type':
      return type(node.children.at(-1))
    case 'wildcard':
      // `? extends Car` is taken for its bound, the last child, and a lone `?` is unknown.
      return node.children[0] ? type(node.children.at(-1)) : { is: 'unknown' }
    default:
      // `Shop.@Nullable Kind`
      return named(node.text.includes('@') ? node.text.replace(/@\w+\s*/g, '') : node.text)
  }
}
