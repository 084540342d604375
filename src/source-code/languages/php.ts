/*
 * Turns the syntax tree of PHP source into the `SourceCode` model, which is not bound to one
 * language. `readPhp` walks the namespaces and hands what it finds to readers that call one
 * another: `statement` for what is done, `expression` for values, `typeCode` and `functionCode`
 * for declarations. Doc comments and attributes are gathered along the way, because PHP code often
 * tells a type there and not in the signature. Syntax without a case does not stop the reading: an
 * unknown statement gives an empty list, an unknown expression becomes `other` with its parts. The
 * readers keep no state between calls.
 */
import {
  type Argument,
  type Entry,
  type Expression,
  type Field,
  type FunctionCode,
  type Mark,
  named,
  nothing,
  type Parameter,
  type Pattern,
  type SourceCode,
  type Statement,
  type TypeCode,
  type Way,
} from '../code'
import type { Syntax } from '../syntax'
import { annotationsIn } from './php-annotations'
import { noteInjected, sharing, withDocumented } from './php-classes'
import { columnType } from './php-columns'
import { commentsAbove, documented, propertiesIn, withItems } from './php-docs'
import { bare, importsOf, isLeftOut, markName, type } from './php-types'
import {
  binary,
  docsOf,
  emptyFunction,
  emptyType,
  isOneOf,
  maybe,
  numberOf,
  taken,
  tried,
  unescaped,
} from './reading'

export function readPhp(root: Syntax): SourceCode {
  const code: SourceCode = { space: '', imports: [], body: [] }
  readSpace(root, code)
  return code
}

/**
 * Adds to the `code` it is given instead of returning something, so a namespace with braces can be
 * read by the same function and its contents land in the same lists.
 */
function readSpace(node: Syntax, code: SourceCode): void {
  const docs = docsOf(node.children, isDoc)
  const comments = commentsAbove(node.children)
  for (const part of node.children) {
    if (part.type === 'namespace_definition') {
      // The first namespace with a name wins; what later ones declare still goes into the same
      // body. Without braces there is no `body` here, and the declarations follow as siblings that
      // this loop reaches by itself.
      code.space ||= part.get('name')?.text ?? ''
      const body = part.get('body')
      if (body) readSpace(body, code)
    } else if (part.type === 'namespace_use_declaration') code.imports.push(...importsOf(part))
    else {
      // `return new class extends Migration { … }`: a class without a name is the file's only one.
      const unnamed = part.type === 'return_statement' && part.children[0]?.first('anonymous_class')
      // The name is set after the spread, since `typeCode` finds none on such a class and leaves
      // it empty.
      if (unnamed) code.body.push({ is: 'type', code: { ...typeCode(unnamed), name: 'anonymous' } })
      else {
        // Docs and comments are looked up by the node itself, so both maps have to be built from
        // the same `children` that this loop walks.
        const read = statement(part, docs.get(part), comments.get(part))
        for (const one of read)
          if (one.is === 'type') one.code.marks.push(...annotationsIn(comments.get(part), part.line))
        code.body.push(...read)
      }
    }
  }
}

const isDoc = (text: string) => text.startsWith('/**')

/**
 * `#[A, B] #[C]` has two groups with three attributes, which come out as one flat list in the
 * order they are written.
 */
const marksOf = (node: Syntax): Mark[] =>
  (node.get('attributes')?.children ?? [])
    .flatMap((group) => group.every('attribute'))
    .map((one) => ({
      name: markName(one.first('name', 'qualified_name')?.text ?? ''),
      args: argumentsOf(one.get('parameters')),
      line: one.line,
    }))

const argumentsOf = (node: Syntax | undefined): Argument[] =>
  (node?.every('argument') ?? []).map((one) => {
    const name = one.get('name')?.text
    // The value has no field of its own to ask for, so it is the first child that is not the name:
    // `limit: 10` gives the name `limit` and the value 10. `expression` drops the dots of
    // `...$rows`, which is why `spread` has to be noted here.
    const value = one.children.find((part) => part.field !== 'name')
    return {
      ...(name && { name }),
      value: expression(value),
      ...(value?.type === 'variadic_unpacking' && { spread: true }),
    }
  })

/**
 * Takes whatever may stand as a body. A missing one, as in an abstract method, is empty.
 */
const block = (node: Syntax | undefined): Statement[] => {
  if (!node) return []
  // A body without braces, as in `if ($done) return;`, is a single statement and not a list of
  // them. `ERROR` counts as a list, so that statements inside a piece the parser could not place
  // are still read.
  if (!/compound_statement|colon_block|_list|ERROR/.test(node.type)) return statement(node)
  const docs = docsOf(node.children, isDoc)
  const comments = commentsAbove(node.children)
  return node.children.flatMap((one) => statement(one, docs.get(one), comments.get(one)))
}

/**
 * Gives a list because one PHP statement may become none or several: `const A = 1, B = 2;` makes
 * two, and `break` makes none. Callers flatten the result.
 */
function statement(node: Syntax, doc?: string, comment?: string): Statement[] {
  switch (node.type) {
    case 'class_declaration':
    case 'interface_declaration':
    case 'trait_declaration':
    case 'enum_declaration':
      return [{ is: 'type', code: typeCode(node, doc, comment) }]
    case 'function_definition':
      return [{ is: 'function', code: functionCode(node, doc) }]
    case 'const_declaration':
      return node.every('const_element').map((one) => {
        return { is: 'let', to: one.children[0]?.text ?? '', value: expression(one.children[1]) }
      })
    case 'expression_statement': {
      const inner = node.children[0]
      // An assignment that stands alone becomes `let` or `set`; the same syntax inside a larger
      // expression is a `put` and is read by `expression`. The comment goes along because it may
      // tell the type of the variable.
      if (inner?.type === 'assignment_expression') return assigned(inner, comment)
      if (inner?.type === 'augmented_assignment_expression') {
        const { to, value } = changed(inner)
        return [{ is: 'set', to, value }]
      }
      // `$price ? $car['price'] = $price : $car['price'] = 0;`
      if (inner?.type === 'conditional_expression' && inner.get('body')) {
        const does = (part: Syntax | undefined): Statement[] => [{ is: 'do', value: expression(part) }]
        // Both branches are run for their effect, so this reads like `if` and `else`: the second
        // way has no `when`. The short form `$a ?: $b` has no `body` and goes on to the plain `do`
        // below.
        const when = expression(inner.get('condition'))
        const ways = [{ when, body: does(inner.get('body')) }, { body: does(inner.get('alternative')) }]
        return [{ is: 'ways', ways }]
      }
      return inner?.type === 'throw_expression'
        ? [{ is: 'throw', value: expression(inner.children[0]) }]
        : [{ is: 'do', value: expression(inner) }]
    }
    case 'return_statement':
      return [{ is: 'return', value: node.children[0] && expression(node.children[0]) }]
    case 'if_statement':
      return [
        {
          is: 'ways',
          ways: [node, ...node.all('alternative')].map((part) => {
            // The `if` itself, each `elseif` and the `else` are read alike. Only `else` lacks a
            // condition, and a way without `when` is what stands for the rest.
            const test = part.get('condition')
            return { ...(test && { when: expression(test) }), body: block(part.get('body')) }
          }),
        },
      ]
    case 'foreach_statement': {
      // Neither the collection nor the target is asked for by field, so they are told by order: in
      // `foreach ($orders as $id => $order)` the first is `$orders` and the second the pair.
      // Without a pair the key is an empty name.
      const [over, to] = node.children.filter((one) => one.field !== 'body')
      const [key, value] = to?.type === 'pair' ? to.children : [undefined, to]
      const name = bare(key)
      return [
        { is: 'each', to: pattern(value), key: name, over: expression(over), body: block(node.get('body')) },
      ]
    }
    case 'for_statement':
    case 'while_statement':
    case 'do_statement':
      // Only the body of these loops is kept. It goes through `maybe`, as a `for` or `while` may
      // run it zero times; counters and conditions are not read.
      return [maybe(block(node.get('body')))]
    case 'try_statement':
      // What `finally` does is put behind the whole `try` and not into one of its ways, because it
      // runs whether or not something was caught. One `catch` may name several types, as in `catch
      // (A | B $e)`.
      return [
        ...tried(
          block(node.get('body')),
          node.every('catch_clause').map((one) => ({
            name: bare(one.get('name')),
            types: (one.get('type')?.children ?? []).map(type),
            body: block(one.get('body')),
          })),
        ),
        ...block(node.first('finally_clause')?.get('body')),
      ]
    case 'switch_statement':
      return [{ is: 'ways', ways: waysOf(node) }]
    case 'compound_statement':
    case 'ERROR':
      return [{ is: 'block', body: block(node) }]
    default:
      return []
  }
}

/** @param comment may name its type: `@var Order $order` */
function assigned(node: Syntax, comment?: string): Statement[] {
  const left = node.get('left')
  const value = expression(node.get('right'))
  const told = left?.type === 'variable_name' ? documented(undefined, comment, '@var') : undefined
  return left && /^(?:variable_name|list_literal)$/.test(left.type)
    ? [{ is: 'let', to: pattern(left), value, ...(told && { told }) }]
    : [{ is: 'set', to: expression(left), value }]
}

function pattern(node: Syntax | undefined): Pattern {
  if (node?.type !== 'list_literal') return bare(node)
  if (!node.text.includes('=>')) return { items: node.children.map(pattern) }
  // `['title' => $title]`: names and variables in turn.
  const fields = node.children.flatMap((key, index) => {
    // Keys stand at the even positions and their targets right behind them: of the four children
    // in `['id' => $id, 'title' => $title]`, positions 0 and 2 make a field each. A key that is
    // not a fixed text is left out, since its name is not known before the code runs.
    const to = node.children[index + 1]
    const name = expression(key)
    return index % 2 === 0 && to && name.is === 'text' ? [{ key: name.value, to: pattern(to) }] : []
  })
  return { fields }
}

/**
 * Serves functions, methods, closures and arrow functions. The last two have no name and get an
 * empty one. The body of an arrow function is a bare expression, so it is wrapped in a `return` to
 * look like the others.
 */
function functionCode(node: Syntax, doc?: string): FunctionCode {
  const returns = node.get('return_type')
  const body = node.get('body')
  // PHP makes a member public when nothing is said, so an empty text here ends up as `exported`.
  const text = `${node.first('visibility_modifier')?.text ?? ''}`
  return {
    ...emptyFunction(node, node.get('name')?.text ?? ''),
    parameters: parametersOf(node.get('parameters')),
    ...(returns && { returns: type(returns) }),
    body:
      body && !/compound_statement/.test(body.type)
        ? [{ is: 'return', value: expression(body) }]
        : block(body),
    marks: marksOf(node),
    ...(node.first('static_modifier') && { fixed: true }),
    ...(/private|protected/.test(text) ? { hidden: true } : { exported: true }),
    ...(doc && { doc }),
  }
}

/** `case 'new': case 'open': …` are one way for both. */
function waysOf(node: Syntax): Way[] {
  const asked = expression(node.get('condition'))
  const ways: Way[] = []
  // Labels wait here until one of them has a body. In `case 'new': case 'open': $this->keep();
  // break;` the first adds its value and goes on, and the second makes one way for both.
  let values: Expression[] = []
  for (const part of node.get('body')?.children ?? []) {
    if (part.type === 'comment') continue
    const value = part.get('value')
    // Compares nodes by identity, so `get` has to give the same object that stands in `children`.
    // A `break` still counts as something said, which makes `case 'old': break;` a way of its own
    // with an empty body.
    const said = part.children.filter((one) => one !== value && one.type !== 'comment')
    if (value) values.push(expression(value))
    if (value && said.length === 0) continue
    // A `default` gets no `when`, even if labels were waiting for it: their values are dropped, as
    // the way for the rest covers them anyway.
    ways.push({ ...(value && { when: isOneOf(asked, values) }), body: said.flatMap((one) => statement(one)) })
    values = []
  }
  // `default` may stand before others.
  return [...ways.filter(({ when }) => when), ...ways.filter(({ when }) => !when)]
}

const parametersOf = (node: Syntax | undefined): Parameter[] =>
  (node?.children ?? []).flatMap((one): Parameter[] => {
    // Lets simple, variadic and promoted parameters through and drops comments between them. A
    // promoted one is read here as a parameter and once more by `promoted` as a field.
    if (!/parameter$/.test(one.type)) return []
    const noted = one.get('type')
    const value = one.get('default_value')
    return [
      {
        name: bare(one.get('name')),
        ...(noted && { type: type(noted) }),
        ...(value && { value: expression(value), optional: true }),
        ...(one.type.startsWith('variadic') && { rest: true }),
        marks: marksOf(one),
      },
    ]
  })

/** @param comment the whole of it, with its tags */
function typeCode(node: Syntax, doc?: string, comment?: string): TypeCode {
  // A trait and a class without a name both count as `class`.
  const sort = node.type.startsWith('enum')
    ? 'enum'
    : node.type.startsWith('interface')
      ? 'interface'
      : 'class'
  const code: TypeCode = {
    ...emptyType(node, sort, node.get('name')?.text ?? ''),
    bases: (node.first('base_clause')?.children ?? []).map(type),
    marks: marksOf(node),
    exported: true,
    ...(node.first('abstract_modifier') && { abstract: true }),
    ...(doc && { doc }),
  }
  // Each member is sorted into `methods`, `fields` or `bases` as it comes, so the fields keep the
  // order of the source.
  const parts = node.get('body')?.children ?? []
  const docs = docsOf(parts, isDoc)
  const comments = commentsAbove(parts)
  for (const part of parts) {
    const text = docs.get(part)
    const comment = comments.get(part)
    if (part.type === 'method_declaration') {
      const method = withDocumented(functionCode(part, text), comment)
      method.marks.push(...annotationsIn(comment, part.line))
      if (method.name === '__construct') {
        // PHP fills promoted properties before the body of the constructor runs, so their
        // assignments are put in front of it. Otherwise a body that reads `$this->name` would seem
        // to use it before it is set.
        const own = promoted(part.get('parameters'), comment)
        code.methods.push({ ...method, name: 'constructor', body: [...own.map(taken), ...method.body] })
        code.fields.push(...own)
      } else code.methods.push(method)
    } else if (part.type === 'property_declaration') {
      const noted = part.get('type')
      const hidden = /private|protected/.test(part.first('visibility_modifier')?.text ?? '')
      const isStatic = part.first('static_modifier') !== undefined
      // `private int $width, $height;` is one declaration with two elements. Type, visibility,
      // comment and attributes belong to the declaration and are repeated for both; only name and
      // default differ.
      for (const one of part.every('property_element')) {
        const value = one.get('default_value')
        const marks = [...marksOf(part), ...annotationsIn(comment, part.line)]
        const said = withItems(documented(noted && type(noted), comment, '@var'), marks) ?? columnType(marks)
        code.fields.push({
          // `User::$path` is something else than `User::path()` and `User::path`.
          name: isStatic ? `$${bare(one.get('name'))}` : bare(one.get('name')),
          ...(said && { type: said }),
          ...(value && { value: expression(value) }),
          ...(noted && isLeftOut(noted.text) && { optional: true }),
          marks,
          ...(hidden && { hidden }),
          ...(isStatic && { fixed: true }),
          ...(text && { doc: text }),
        })
      }
    } else if (part.type === 'const_declaration') {
      // Constants are fields with `fixed`, but without the `$` that static properties keep in
      // their names. So `User::PATH` and `User::$PATH` stay apart.
      for (const one of part.every('const_element')) {
        code.fields.push({
          name: one.children[0]?.text ?? '',
          value: expression(one.children[1]),
          fixed: true,
          marks: [],
        })
      }
    } else if (part.type === 'enum_case') {
      // Only the cases of a backed enum have a value: `case Open = 'open';` has one, `case Open;`
      // has none.
      const value = part.get('value')
      const name = part.get('name')?.text ?? ''
      code.fields.push({ name, ...(value && { value: expression(value) }), marks: [] })
    } else if (part.type === 'use_declaration') code.bases.push(...part.children.map(type))
  }
  // What a trait does comes before what an interface only names.
  code.bases.push(...(node.first('class_interface_clause')?.children ?? []).map(type))
  noteInjected(code)
  // Taken after the members are read, so that a property that is really declared wins over one of
  // the same name that the comment of the class tells about.
  const known = new Set(code.fields.map(({ name }) => name))
  code.fields.push(...propertiesIn(comment ?? '').filter(({ name }) => !known.has(name)))
  return code
}

/** `__construct(public string $name)` makes a property, too. */
function promoted(node: Syntax | undefined, comment: string | undefined): Field[] {
  const own = commentsAbove(node?.children ?? [])
  return (node?.every('property_promotion_parameter') ?? []).map((one) => {
    const noted = one.get('type')
    const value = one.get('default_value')
    const name = bare(one.get('name'))
    const above = documented(noted && type(noted), own.get(one), '@var')
    const said = withItems(documented(above, comment, `@param $${name}`), marksOf(one))
    return {
      name,
      ...(said && { type: said }),
      ...(value && { value: expression(value), optional: true }),
      marks: marksOf(one),
      ...(/private|protected/.test(one.get('visibility')?.text ?? '') && { hidden: true }),
    }
  })
}

function elements(node: Syntax): Expression {
  const parts = node.every('array_element_initializer')
  // An element with a key has two children, one without has a single child. One key is enough to
  // make the whole array an object.
  const isMap = parts.some((one) => one.children.length > 1)
  const inner = (one: Syntax) => one.children[0]!
  if (!isMap && !parts.some((one) => inner(one)?.type === 'variadic_unpacking')) {
    return { is: 'list', items: parts.map((one) => expression(inner(one))) }
  }
  // Counts the elements without a key, as PHP numbers them: `['id' => $id, $first, $second]` gets
  // the keys `id`, 0 and 1. Unpacked and merged parts take no number and have no key, which marks
  // them as spreading into the others.
  let next = 0
  return {
    is: 'object',
    entries: parts.map((one): Entry => {
      const [key, value] = one.children
      if (value) return { key: expression(key), value: expression(value) }
      if (key?.type === 'variadic_unpacking') return { value: expression(key.children[0]) }
      const alone = expression(key)
      return isMerged(alone) ? { value: alone } : { key: { is: 'constant', value: next++ }, value: alone }
    }),
  }
}

/** `['id' => $id, $this->mergeWhen($isOwner, ['mail' => $mail])]` has its parts among the others. */
const isMerged = (one: Expression): boolean =>
  one.is === 'call' && one.to.is === 'member' && /^merge(?:When|Unless)?$/.test(one.to.name)

/** `(int) $id` is the same as `intval($id)`. */
function cast(to: string, node: Syntax): Expression {
  const value = expression(node.get('value'))
  // The starts of the words cover both spellings: `int` and `integer`, `float` and `double`,
  // `bool` and `boolean`. An empty name means that no function does the same.
  const name = /^int/.test(to)
    ? 'intval'
    : /^(?:float|double)/.test(to)
      ? 'floatval'
      : /^bool/.test(to)
        ? 'boolval'
        : to === 'string'
          ? 'strval'
          : ''
  if (name) return { is: 'call', to: { is: 'name', name }, args: [{ value }], line: node.line }
  // A cast to an array or an object leaves the value as it is, so that its known entries are not
  // lost.
  return /array|object/.test(to) ? value : { is: 'typed', of: value, type: named(to) }
}

/** `$found instanceof Order`; a variable may name the class, too. */
function instanceOf(node: Syntax): Expression {
  const [value, of] = [node.get('left'), node.get('right')]
  // `name` and `qualified_name` are classes, but `variable_name` has the same ending and holds a
  // value, so it has to be excluded.
  const isNamed = /name$/.test(of?.type ?? '') && of?.type !== 'variable_name'
  const args = [
    { value: expression(value) },
    { value: isNamed ? ({ is: 'type', type: named(of!.text) } as const) : expression(of) },
  ]
  // `instanceof` is a reserved word, so this name cannot clash with a function that PHP code
  // declares.
  return { is: 'call', to: { is: 'name', name: 'instanceof' }, args, line: node.line }
}

function expression(node: Syntax | undefined): Expression {
  if (!node) return nothing
  switch (node.type) {
    case 'string':
      // Between single quotes PHP knows just two escapes, for the quote and the backslash. `'\n'`
      // stays a backslash and an `n`, so `unescaped` must not be used here.
      return { is: 'text', value: node.text.slice(1, -1).replace(/\\(['\\])/g, '$1') }
    case 'encapsed_string':
    case 'heredoc_body': {
      if (node.children.length === 0) return { is: 'text', value: '' }
      const parts = node.children.map(
        (one): Expression =>
          one.type === 'string_content' || one.type === 'escape_sequence'
            ? { is: 'text', value: unescaped(one.text) }
            : expression(one),
      )
      // A single piece of plain text needs no joining. `"$id"` has a single part too, but stays
      // `joined`, because the quotes turn the value into a text.
      return parts.length === 1 && parts[0]!.is === 'text' ? parts[0]! : { is: 'joined', parts }
    }
    case 'heredoc':
      return expression(node.get('value'))
    case 'integer':
    case 'float':
      return numberOf(node.text)
    case 'boolean':
      return { is: 'constant', value: node.text.toLowerCase() === 'true' }
    case 'null':
      return { is: 'constant', value: null }
    case 'variable_name':
    case 'name':
    case 'qualified_name':
    case 'relative_scope':
      return { is: 'name', name: bare(node) }
    case 'dynamic_variable_name':
      // `$$name` is known only when the code runs.
      return nothing
    case 'member_access_expression':
    case 'nullsafe_member_access_expression':
      // `$order->{$column}`
      if (node.get('name')?.type !== 'name')
        return { is: 'item', of: expression(node.get('object')), at: expression(node.get('name')) }
      return {
        is: 'member',
        of: expression(node.get('object')),
        name: bare(node.get('name')),
        ...(node.type.startsWith('nullsafe') && { isIfThere: true }),
      }
    case 'scoped_property_access_expression':
      // The name keeps its `$`, as the static fields in `typeCode` do, so the two can be matched.
      return { is: 'member', of: expression(node.get('scope')), name: node.get('name')?.text ?? '' }
    case 'class_constant_access_expression': {
      const [of, name] = node.children
      // The class that was called may build on the one that this stands in.
      if (/^(?:static|self)$/.test(of?.text ?? '') && name?.text === 'class') return expression(of)
      return name?.text === 'class'
        ? { is: 'type', type: type(of) }
        : { is: 'member', of: expression(of), name: name?.text ?? '' }
    }
    case 'subscript_expression':
      // `$rows[] = $row` has no index, which leaves `nothing` as the place.
      return { is: 'item', of: expression(node.children[0]), at: expression(node.children[1]) }
    case 'function_call_expression': {
      const to = node.get('function')
      return {
        is: 'call',
        to: to?.type === 'name' ? { is: 'name', isFunction: true, name: to.text } : expression(to),
        args: argumentsOf(node.get('arguments')),
        line: node.line,
      }
    }
    case 'member_call_expression':
    case 'nullsafe_member_call_expression':
    case 'scoped_call_expression': {
      const name = node.get('name')
      // Stays empty when the name is a variable or an expression; the check below relies on that
      // to tell the two kinds of call apart.
      const member = name?.type === 'name' ? name.text : ''
      // `User::from(...)` is the method itself.
      if (/^\(\s*\.\.\.\s*\)$/.test(node.get('arguments')?.text ?? '')) {
        return { is: 'member', of: expression(node.get('object') ?? node.get('scope')), name: member }
      }
      // `$this->$method($order)`
      const of = expression(node.get('object') ?? node.get('scope'))
      if (name && !member)
        return {
          is: 'call',
          to: { is: 'item', of, at: expression(name) },
          args: argumentsOf(node.get('arguments')),
          line: name.line,
        }
      // In a chain over several lines the call node starts where the chain starts. The line of the
      // name tells where this very call stands.
      return {
        is: 'call',
        to: {
          is: 'member',
          of,
          name: member,
          ...(node.type.startsWith('nullsafe') && { isIfThere: true }),
        },
        args: argumentsOf(node.get('arguments')),
        line: (name ?? node).line,
      }
    }
    case 'object_creation_expression': {
      // `new class($order) extends Response { … }` is mostly what it builds on.
      const unnamed = node.first('anonymous_class')
      // `new class extends Response {}` is called after `Response`, the base. If there is no fixed
      // name at all, the variable in `new $resource(...)` is read instead.
      const made =
        node.first('name', 'qualified_name', 'relative_scope') ?? unnamed?.first('base_clause')?.children[0]
      // The arguments of a class without a name stand inside that class node and not beside it.
      const given = node.first('arguments') ?? unnamed?.first('arguments')
      return {
        is: 'call',
        // `new $resource($order)`
        to: made ? { is: 'name', name: made.text } : expression(node.first('variable_name')),
        args: argumentsOf(given),
        makes: true,
        line: node.line,
      }
    }
    case 'array_creation_expression':
      return elements(node)
    case 'anonymous_function':
    case 'anonymous_function_creation_expression': {
      const code = functionCode(node)
      // Finds the variables taken by reference: `use ($rate, &$total)` gives only `total`. The
      // others are copies in PHP, so a change to them inside the closure does not reach the
      // outside.
      const shared = node.first('anonymous_function_use_clause')?.text.match(/(?<=&\s*\$)\w+/g) ?? []
      return { is: 'function', code: { ...code, body: sharing(code.body, shared) } }
    }
    case 'arrow_function':
      return { is: 'function', code: functionCode(node) }
    case 'conditional_expression': {
      const [body, when] = [node.get('body'), expression(node.get('condition'))]
      const other = expression(node.get('alternative'))
      // `$name ?: 'guest'` has no middle part: the condition is itself one of the two results, so
      // there is no separate `when`.
      return body
        ? { is: 'choice', of: [expression(body), other], when }
        : { is: 'choice', of: [when, other], holds: 'any' }
    }
    case 'match_expression':
      return matched(node)
    case 'binary_expression':
      // Has to come before `binary`, because the right side names a class and would otherwise be
      // read as a value.
      if (node.get('operator')?.text === 'instanceof') return instanceOf(node)
      return binary(
        node.get('operator')?.text ?? '',
        expression(node.get('left')),
        expression(node.get('right')),
      )
    case 'unary_op_expression':
      return node.text.startsWith('!')
        ? { is: 'not', of: expression(node.get('argument')) }
        : numberOf(node.text)
    case 'cast_expression':
      return cast(node.get('type')?.text ?? '', node)
    case 'assignment_expression':
      return { is: 'put', to: expression(node.get('left')), value: expression(node.get('right')) }
    case 'augmented_assignment_expression':
      return { is: 'put', ...changed(node) }
    case 'require_expression':
    case 'require_once_expression':
    case 'include_expression':
    case 'include_once_expression':
      return {
        is: 'call',
        to: { is: 'name', name: 'require' },
        args: [{ value: expression(node.children[0]) }],
        line: node.line,
      }
    case 'throw_expression':
      // `$order ?? throw new Missing()` puts a statement where a value is expected, so it is
      // wrapped in a block.
      return { is: 'block', body: [{ is: 'throw', value: expression(node.children[0]) }] }
    case 'parenthesized_expression':
    case 'clone_expression':
    case 'variadic_unpacking':
    case 'error_suppression_expression':
    case 'silence_expression':
      return expression(node.children[0])
    default:
      // The parts are read on, so calls inside an unknown expression are not lost.
      return { is: 'other', parts: node.children.map(expression) }
  }
}

/** `match ($request->input('as')) { 'csv', 'tsv' => $this->table(), default => $this->json() }` */
function matched(node: Syntax): Expression {
  const asked = expression(node.get('condition'))
  // A number for sorting: 1 for `default`, 0 for the rest. `toSorted` is stable, so the other arms
  // keep their order, which matters because the first match wins.
  const isLast = (arm: Syntax) => Number(!arm.get('conditional_expressions'))
  // `default` may stand before others.
  const arms = (node.get('body')?.children ?? [])
    .filter((one) => one.type !== 'comment')
    .toSorted((one, other) => isLast(one) - isLast(other))
  const given = arms.map((one) => expression(one.get('return_expression')))
  // Of long tables, it is enough to know what they give.
  if (arms.length > mostArms) return { is: 'choice', of: given }
  // In `match (true)` the arms are tests of their own. Comparing them with `true` would add
  // nothing, so one of them holding is enough.
  const isTest = asked.is === 'constant' && asked.value === true
  return (
    given.reduceRight<Expression | undefined>((rest, one, at) => {
      // Built from the last arm to the first. With `'a' => 1, 'b' => 2, default => 3` it starts as
      // 3, becomes a choice of 2 or 3 for `'b'`, and then a choice of 1 or that for `'a'`. Without
      // a `default`, the last arm takes its place, as PHP throws when nothing matches.
      const values = (arms[at]!.get('conditional_expressions')?.children ?? []).map(expression)
      if (values.length === 0 || !rest) return one
      const when: Expression = isTest ? { is: 'choice', of: values, holds: 'any' } : isOneOf(asked, values)
      return { is: 'choice', when, of: [one, rest] }
    }, undefined) ?? { is: 'other', parts: [asked] }
  )
}
/**
 * Twelve arms are still nested with their conditions; from thirteen on, only the results are kept.
 */
const mostArms = 12

/** `$sum += $price`, `$response ??= new Response()` */
function changed(node: Syntax): { to: Expression; value: Expression } {
  const to = expression(node.get('left'))
  // Cuts the `=` off: `+=` becomes `+` and `??=` becomes `??`. The target is then also the left
  // operand, and both places share one object, so it must not be changed in place.
  const operator = node.get('operator')?.text.slice(0, -1) ?? ''
  return { to, value: binary(operator, to, expression(node.get('right'))) }
}
