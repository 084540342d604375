/*
 * Reads the syntax tree of a Rust file into the `SourceCode` of `../code`, with its imports,
 * exports, modules and a body of statements. `readRust` walks the top level, `marked` joins nodes
 * to the attributes above them, and `statement` and `expression` then call each other down the
 * tree, while `body` decides whether a last line is a value. The insides of attributes and macros
 * are plain tokens to the grammar, so they are wrapped in a small function, parsed again and sent
 * through the same `expression`. What cannot be told from the source becomes `nothing`. `Self`
 * depends on the state that `within` sets around an `impl`.
 */
import {
  type Argument,
  type Expression,
  type Field,
  type FunctionCode,
  type Mark,
  nothing,
  type SourceCode,
  type Statement,
  type Type,
  type TypeCode,
} from '../code'
import { parse, type Syntax } from '../syntax'
import {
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
import { importsOf, importsWithin } from './rust-imports'
import { jsonAsRust, jsonNull, jsonObject } from './rust-json'
import { isOwnChoice, namesIn, takenOut } from './rust-patterns'
import { parametersOf, pattern, self, type, typeNames, typeSent, within } from './rust-types'

export function readRust(root: Syntax): SourceCode {
  const code: SourceCode = { space: '', imports: [], body: [], modules: [] }
  // Taken from the raw children, because `marked` leaves the comments out.
  const docs = docsOf(root.children, isDoc)
  for (const [node, marks] of marked(root.children)) {
    if (node.type === 'use_declaration') {
      const found = importsOf(node.get('argument'), '', node.line)
      code.imports.push(...found)
      // `pub use` passes on what it brings in.
      if (node.first('visibility_modifier')) {
        code.exports ??= []
        // Any visibility counts, `pub(crate)` too. What is found stays an import and is also
        // exported under its local name.
        for (const { local, imported, from } of found) {
          code.exports.push({ as: local, from, value: { is: 'name', name: imported } })
        }
      }
    } else if (node.type === 'mod_item') {
      const name = node.get('name')?.text ?? ''
      const body = node.get('body')
      // `mod users { … }` is read on the spot as code of its own, whereas `mod users;` has no body
      // and becomes an import of all that `self::users` has.
      if (body) code.modules!.push({ name, code: readRust(body) })
      else code.imports.push({ local: name, imported: '*', from: `self::${name}`, line: node.line })
    } else code.body.push(...statement(node, marks, docs.get(node)))
  }
  code.imports.push(...importsWithin(root.children))
  return code
}

/** `#[cfg(test)]`, and neither `#[cfg(not(test))]` nor `#[cfg(any(test, feature = "demo"))]` */
function isOfTests({ name, args }: Mark): boolean {
  // As JSON the arguments can be searched at any depth, so `all(test, unix)` counts as well. The
  // quotes keep out longer words such as `latest`.
  const said = JSON.stringify(args)
  return name === 'cfg' && said.includes('"test"') && !/"(?:not|any)"/.test(said)
}

const isDoc = (text: string) => /^(?:\/\/\/|\/\*\*)/.test(text)

/** Attributes stand before what they belong to. */
function marked(nodes: readonly Syntax[]): [Syntax, Mark[]][] {
  const found: [Syntax, Mark[]][] = []
  let marks: Mark[] = []
  for (const node of nodes) {
    if (node.type === 'attribute_item') marks.push(...markOf(node))
    else if (!node.type.endsWith('comment')) {
      // What is built for tests only is no part of the program.
      if (!marks.some(isOfTests)) found.push([node, marks])
      // A new list rather than the old one emptied, since that one has just been handed out with
      // its node. Comments do not come here, so one between an attribute and its item does not
      // part them.
      marks = []
    }
  }
  // `#[cfg(not(feature = "boards"))]` stands above what does nothing in place of the other of that name.
  const nameOf = (node: Syntax) => `${node.type} ${node.get('name')?.text}`
  const isLeft = (marks: readonly Mark[]) =>
    marks.some(({ name, args }) => name === 'cfg' && /"name":"not"/.test(JSON.stringify(args)))
  const left = found.filter(([, marks]) => isLeft(marks))
  if (left.length === 0) return found
  // Only what stands without `not` is entered, by kind and name. Of two `struct Boards` the one
  // under `cfg(not(…))` goes; if both are under a `not`, both stay. An `impl` has no name and is
  // kept in any case.
  const names = new Set(found.flatMap(([node, marks]) => (isLeft(marks) ? [] : [nameOf(node)])))
  return found.filter(([node, marks]) => !(node.get('name') && isLeft(marks) && names.has(nameOf(node))))
}

/**
 * `#[path = "a.rs"]` has one value, while what stands in brackets goes through `argumentsIn`. A
 * `cfg_attr` that begins with a feature is read as if that feature were on: the calls after it
 * become marks of their own, and its own name disappears.
 */
function markOf(node: Syntax): Mark[] {
  const inner = node.first('attribute')
  const path = inner?.children.find((one) => one.field === null)
  const name = path?.text ?? ''
  const value = inner?.get('value')
  const args = value ? [{ value: expression(value) }] : argumentsIn(withTypes(inner?.get('arguments')))
  // `#[cfg_attr(feature = "serde", serde(rename = "_id"))]`
  if (name === 'cfg_attr' && args[0]?.name === 'feature')
    return args
      .slice(1)
      .flatMap(({ value: one }): Mark[] =>
        one.is === 'call' && one.to.is === 'name'
          ? [{ name: one.to.name, args: one.args, line: node.line }]
          : [],
      )
  // The last part of the path is the name of the mark: `#[tokio::main]` is `main`.
  return [{ name: name.split('::').at(-1)!, args: args.map(codeInText), line: node.line }]
}

/** `responses((status = 200, body = Vec<Car>))`: what stands there is a type. */
const withTypes = (node: Syntax | undefined): Pick<Syntax, 'text'> | undefined =>
  node && {
    text: node.text.replace(/(\bbody\s*=\s*)(\[?[\w:]+(?:<[^()="]*>)?\]?)(?=\s*[,)])/g, '$1() as $2'),
  }

/** `#[get(path = "crate::ROUTES.users", wrap = "signed_in()")]`: a macro reads these texts as code. */
function codeInText(one: Argument): Argument {
  const code = /^(?:path|wrap)$/.test(one.name ?? '') && one.value.is === 'text' ? one.value.value : ''
  // The text has to begin with a name that ends there or goes on with `::`, a dot or a bracket. So
  // `"crate::ROUTES.users"` is read as code, and `"/users/{id}"` stays a text because of its
  // slash.
  if (!/^&?[a-z_]\w*(?:::|[.(]|$)/i.test(code)) return one
  const [read] = argumentsIn({ text: `(${code})` })
  return read ? { ...one, value: read.value } : one
}

/** What stands between the brackets of a macro is text to the grammar: read as what it looks like, it is a call's. */
function argumentsIn(node: Pick<Syntax, 'text'> | undefined): Argument[] {
  // Words such as `default` are no parts there.
  if (!node || /^.\s*.$/.test(node.text)) return []
  // `mount! { "/users" => users() }`
  const text = node.text.slice(1, -1).replace(/("[^"\n]*")\s*=>/g, '$1,')
  // The outer brackets are already cut off, whichever kind they were, so `(status = 404)` and `{
  // status = 404 }` both become the call `a(status = 404)`.
  const source = `fn a() { a(${text}) }`
  const body = parse('rust', source).children[0]?.get('body')
  const call = body?.children[0]
  // The call may stand in the body directly or within an `expression_statement`; both lead to the
  // same arguments.
  const inner = call?.type === 'expression_statement' ? call.children[0] : call
  return argumentsOf(inner?.get('arguments'))
}

const argumentsOf = (node: Syntax | undefined): Argument[] =>
  (node?.children ?? []).flatMap((one): Argument[] => {
    if (one.type.endsWith('comment') || one.type === 'attribute_item') return []
    if (one.type !== 'assignment_expression') return [{ value: expression(one) }]
    // To the grammar `status = 404` within a call is an assignment. Here it becomes an argument
    // named `status`.
    return [{ name: one.get('left')?.text ?? '', value: expression(one.get('right')) }]
  })

/**
 * For blocks whose value nobody uses: a last line without a semicolon is an ordinary statement
 * here, unlike in `body`.
 */
const block = (node: Syntax | undefined): Statement[] =>
  marked(node?.children ?? []).flatMap(([one, marks]) => statement(one, marks))

/** The last line of a block without a semicolon is its value. */
function body(node: Syntax | undefined, last: 'return' | 'give'): Statement[] {
  const parts = marked(node?.children ?? [])
  return parts.flatMap(([one, marks], index) => {
    // An `if` or `match` may be wrapped in an `expression_statement` although no semicolon
    // follows. Unwrapped, it can still be the value of the block.
    const inner = one.type === 'expression_statement' && !one.text.endsWith(';') ? one.children[0]! : one
    // Counted among what `marked` has kept, so a comment after the last line does not take its
    // place as the value.
    const isLast = index === parts.length - 1 && isExpression(inner)
    return isLast ? [{ is: last, value: expression(inner) }] : statement(one, marks)
  })
}

/** `let user = match find(id) { Some(user) => user, None => return missing() };` */
const part = (body: Statement[]): Expression => ({ is: 'block', body, leaves: true })

/**
 * Loops, `return` and assignments end in `_expression` as well but have cases of their own in
 * `statement`. Without the second test `body` would take a final `return user` for a value to be
 * returned.
 */
const isExpression = (node: Syntax) =>
  /(?:_expression|_literal|identifier|^self|macro_invocation|^block|_block)$/.test(node.type) &&
  !/^(?:return|for|while|loop|assignment)_expression$/.test(node.type)

function statement(node: Syntax, marks: Mark[] = [], doc?: string): Statement[] {
  switch (node.type) {
    case 'function_item':
      return [{ is: 'function', code: functionCode(node, marks, doc) }]
    case 'struct_item':
    case 'enum_item':
    case 'type_item':
      return [{ is: 'type', code: typeCode(node, marks, doc) }]
    case 'impl_item':
      // `Option<User>` reads itself as `User` does, whose methods have the same names.
      if (/\bOptionalFromRequest/.test(node.get('trait')?.text ?? '')) return []
      // `impl<T: Named> Route for T` is about many.
      return within(
        typeNames(node).includes(node.get('type')?.text ?? '') ? undefined : node.get('type'),
        () => methods(node),
      )
    // In a trait `Self` is whichever type implements it, so no type is set around these methods.
    case 'trait_item':
      return methods(node)
    case 'const_item':
    case 'static_item':
    case 'let_declaration': {
      const noted = node.get('type')
      const value = node.get('value')
      const named = node.get('pattern') ?? node.get('name')
      // `let Some(user) = find(id) else { return missing() };` gives two statements: `user` as
      // what `find(id)` unwraps to, then the block after `else`, passed through `maybe`.
      return [
        {
          is: 'let',
          to: pattern(named),
          ...(noted && { type: type(noted) }),
          ...(value && { value: takenOut(expression(value), named) }),
        },
        ...(node.get('alternative') ? [maybe(block(node.get('alternative')))] : []),
      ]
    }
    case 'expression_statement':
      return node.children.flatMap((one) => statement(one))
    case 'return_expression':
      return [{ is: 'return', value: node.children[0] && expression(node.children[0]) }]
    case 'assignment_expression':
      return [{ is: 'set', to: expression(node.get('left')), value: expression(node.get('right')) }]
    case 'for_expression':
      return [
        {
          is: 'each',
          to: pattern(node.get('pattern')),
          over: expression(node.get('value')),
          body: block(node.get('body')),
        },
      ]
    case 'while_expression':
    case 'loop_expression':
      return [maybe(block(node.get('body')))]
    case 'if_expression': {
      // Either the block of a plain `else` or the next `if_expression` of an `else if`, which goes
      // through `statement` again.
      const alternative = node.get('alternative')?.children[0]
      const test = node.get('condition')
      // What the test does or names must come before the branches that use it. `if let Some(user)
      // = found` first sets `user` to the unwrapped `found` and then branches on `nothing`, as the
      // source does not tell whether there is a user.
      return [
        ...condition(test),
        branches(
          test?.type === 'let_condition' ? nothing : expression(test),
          block(node.get('consequence')),
          alternative && (alternative.type === 'block' ? block(alternative) : statement(alternative)),
        ),
      ]
    }
    case 'match_expression':
      return [
        {
          is: 'ways',
          ways: (node.get('body')?.children ?? []).map((arm) => {
            const value = arm.get('value')
            // The `match` is a statement here, so its arms give no value: `block` is used, not
            // `body`.
            const body = value?.type === 'block' ? block(value) : value ? statement(value) : []
            return {
              when: testOf(node.get('value'), arm.get('pattern')),
              body: [...namesIn(expression(node.get('value')), arm), ...body],
            }
          }),
        },
      ]
    case 'block':
    // Where the grammar fails, the statements that it still recognised inside are kept.
    case 'ERROR':
      return [{ is: 'block', body: block(node) }]
    case 'empty_statement':
      return []
    default:
      return isExpression(node) ? [{ is: 'do', value: expression(node) }] : []
  }
}

function methods(node: Syntax): Statement[] {
  // An `impl` has its owner under `type`, a trait under `name`. For an owner that is no named
  // type, as in `impl Route for (A, B)`, the receiver's type stays empty.
  const owner = type(node.get('type') ?? node.get('name'))
  const name = owner.is === 'named' ? owner.name : ''
  const docs = docsOf(node.get('body')?.children ?? [], isDoc)
  return marked(node.get('body')?.children ?? []).flatMap(([one, own]): Statement[] => {
    const value = one.type === 'const_item' ? one.get('value') : undefined
    // What a trait only promises says what it gives.
    const isPromised = one.type === 'function_signature_item' && one.get('return_type') !== undefined
    if (one.type !== 'function_item' && !value && !isPromised) return []
    // `const PATH: &str = "/users"` belongs to the type.
    const code: FunctionCode = value
      ? {
          ...emptyFunction(one, one.get('name')?.text ?? ''),
          computed: true,
          body: [{ is: 'return', value: expression(value) }],
        }
      : functionCode(one, own, docs.get(one))
    // Without `self` among its parameters a function belongs to the type and not to a value, as
    // `User::new()` does. A constant has no parameters and is therefore fixed too.
    const fixed = !one.get('parameters')?.first('self_parameter')
    return [
      {
        is: 'function',
        code: { ...code, receiver: { name: 'self', type: name }, ...(fixed && { fixed }) },
      },
    ]
  })
}

/** `if let Some(user) = found` names what was found. */
function condition(node: Syntax | undefined): Statement[] {
  if (node?.type === 'let_condition') {
    const named = node.get('pattern')
    return [{ is: 'let', to: pattern(named), value: takenOut(expression(node.get('value')), named) }]
  }
  // The test is kept as something done, so calls inside it are not lost.
  return node ? [{ is: 'do', value: expression(node) }] : []
}

function functionCode(node: Syntax, marks: Mark[], doc?: string): FunctionCode {
  const returns = node.get('return_type')
  // The signature that a trait promises comes here as well. It has no body, for which `body` gives
  // an empty list.
  return {
    ...emptyFunction(node, node.get('name')?.text ?? ''),
    types: typeNames(node),
    parameters: parametersOf(node.get('parameters')),
    ...(returns && { returns: type(returns) }),
    body: body(node.get('body'), 'return'),
    marks,
    ...(doc && { doc }),
    exported: node.first('visibility_modifier') !== undefined,
  }
}

function typeCode(node: Syntax, marks: Mark[], doc?: string): TypeCode {
  const sort = node.type === 'enum_item' ? 'enum' : node.type === 'type_item' ? 'alias' : 'class'
  const code: TypeCode = {
    ...emptyType(node, sort, node.get('name')?.text ?? ''),
    parameters: typeNames(node),
    marks,
    exported: node.first('visibility_modifier') !== undefined,
    ...(doc && { doc }),
  }
  const inner = node.get('body')
  if (sort === 'alias') return { ...code, type: type(node.get('type')) }
  if (sort === 'enum') {
    const docs = docsOf(inner?.children ?? [], isDoc)
    return {
      ...code,
      fields: marked(inner?.children ?? []).map(([one, own]) => {
        // `Page(Html)` has the type `Html`, `Moved { to: Path }` an object with one field, and a
        // bare `Empty` no type at all.
        const held = one.get('body')
        const text = docs.get(one)
        return {
          name: one.get('name')?.text ?? '',
          marks: own,
          ...(one.get('value') && { value: expression(one.get('value')) }),
          ...(held && { type: membersOf(held) }),
          ...(text && { doc: text }),
        }
      }),
    }
  }
  // `struct CarId(u64)` is read as another name for `u64`, unless `serde` is told to turn it into
  // another type: then that one counts. A struct without any body falls through to an empty list
  // of fields.
  if (inner?.type === 'ordered_field_declaration_list')
    return { ...code, sort: 'alias', type: typeSent(code.marks) ?? membersOf(inner) }
  return { ...code, fields: fieldsOf(inner) }
}

function membersOf(node: Syntax): Type {
  if (node.type === 'field_declaration_list') return { is: 'object', fields: fieldsOf(node) }
  const types = node.all('type').map(type)
  // One type stands for itself; several, or none, make a tuple.
  return types.length === 1 ? types[0]! : { is: 'tuple', of: types }
}

function fieldsOf(node: Syntax | undefined): Field[] {
  const docs = docsOf(node?.children ?? [], isDoc)
  return marked(node?.children ?? []).flatMap(([one, marks]): Field[] => {
    if (one.type !== 'field_declaration') return []
    const doc = docs.get(one)
    return [{ name: one.get('name')?.text ?? '', type: type(one.get('type')), marks, ...(doc && { doc }) }]
  })
}

/**
 * Compared with the whole text of what is called, and only where there is one argument:
 * `Ok(Some(user))` is read as `user`, while `Arc::new(store)` stays a call.
 */
const passedOn = new Set(['Ok', 'Some', 'Box', 'Arc'])

function expression(node: Syntax | undefined): Expression {
  if (!node) return nothing
  switch (node.type) {
    case 'string_literal':
      return { is: 'text', value: unescaped(node.text.replace(/^b?"|"$/g, '')) }
    case 'raw_string_literal':
      // In a raw string a backslash is just a backslash, so `unescaped` must not see it.
      return { is: 'text', value: node.text.replace(/^b?r#*"|"#*$/g, '') }
    case 'char_literal':
      return { is: 'text', value: unescaped(node.text.slice(1, -1)) }
    case 'integer_literal':
    case 'float_literal':
      return numberOf(node.text)
    case 'boolean_literal':
      return { is: 'constant', value: node.text === 'true' }
    case 'identifier':
    case 'type_identifier':
    case 'self':
    case 'crate':
      // Within an `impl`, `Self` is read as the type itself; a generic one such as `Store<T>`
      // comes down to `Store`. Outside, it stays a name.
      if (node.text === 'Self' && self) return expression(self)
      return node.text === 'None' ? { is: 'constant', value: null } : { is: 'name', name: node.text }
    case 'scoped_type_identifier':
    case 'scoped_identifier': {
      const path = node.get('path')
      const name = node.get('name')?.text ?? ''
      // `self::users::router()` is no object's.
      if (path?.text === 'self') return { is: 'member', of: { is: 'name', name: 'self::' }, name }
      // `isOwner` tells `users::list` from the field access `users.list`. `Self` is kept out of
      // this shortcut, since it must first be resolved by `expression`.
      if (path?.type === 'identifier' && path.text !== 'Self')
        return { is: 'member', of: { is: 'name', name: path.text, isOwner: true }, name }
      if (!path) return { is: 'name', name }
      // `crate::users::list` is built from the inside: first `users` of `crate`, which then gets
      // `isOwner` because another `::` follows it.
      const of = expression(path)
      return { is: 'member', of: of.is === 'member' ? { ...of, isOwner: true } : of, name }
    }
    case 'generic_type':
      return expression(node.get('type'))
    case 'super':
      return { is: 'name', name: node.text }
    case 'field_expression':
      return { is: 'member', of: expression(node.get('value')), name: node.get('field')?.text ?? '' }
    case 'index_expression': {
      const [of, at] = node.children
      if (at?.type === 'range_expression') return partOf(of!, at)
      return { is: 'item', of: expression(of), at: expression(at) }
    }
    case 'generic_function':
      // The types of `decode::<Car>` are dropped here; `call_expression` picks them up from the
      // node itself.
      return expression(node.get('function'))
    case 'call_expression': {
      const called = node.get('function')
      if (called?.text === jsonObject) return dataOf(node.get('arguments'))
      if (called?.text === jsonNull) return { is: 'constant', value: null }
      const args = argumentsOf(node.get('arguments'))
      if (called && passedOn.has(called.text) && args.length === 1) return args[0]!.value
      // `decode::<Car>(text)`, `Query::<Car>::try_from_uri(uri)`
      const typed = called?.get('type_arguments') ?? called?.get('path')?.get('type_arguments')
      const types = typed?.children.map(type)
      const inner = called?.type === 'generic_function' ? called.get('function') : called
      // In a chain over several lines, a method call has the line of its method's name and not the
      // one where the chain begins.
      const line = (inner?.get('field') ?? node).line
      return { is: 'call', to: expression(called), args, ...(types && { types }), line }
    }
    case 'macro_invocation':
      return macro(node)
    case 'struct_expression': {
      const entries = (node.get('body')?.children ?? []).flatMap((one) => {
        // `..base` has no key: the entry holds the value alone.
        if (one.type === 'base_field_initializer') return [{ value: expression(one.children[0]) }]
        // In the short form `User { id }` the text of the entry is the key, and its first child is
        // the value.
        const key = one.get('field')?.text ?? one.text
        const value = one.get('value')
        return [
          {
            key: { is: 'text' as const, value: key },
            value: value ? expression(value) : expression(one.children[0]),
          },
        ]
      })
      return { is: 'object', entries, type: type(node.get('name')) }
    }
    case 'tuple_expression':
    case 'parenthesized_expression':
      // A single pair, `(status = 404)`, is a parenthesized expression and several are a tuple, so
      // both are tried as pairs first. Otherwise `(a, b)` is a list and `(a)` is just `a`.
      return (
        pairsIn(node) ??
        (node.type === 'tuple_expression'
          ? { is: 'list', items: argumentsOf(node).map(({ value }) => value) }
          : expression(node.children[0]))
      )
    case 'array_expression':
      return { is: 'list', items: argumentsOf(node).map(({ value }) => value) }
    case 'closure_expression': {
      const code = emptyFunction(node, '')
      code.parameters = parametersOf(node.get('parameters'))
      const inner = node.get('body')
      code.body =
        inner?.type === 'block' ? body(inner, 'return') : [{ is: 'return', value: expression(inner) }]
      return { is: 'function', code }
    }
    case 'if_expression': {
      const other = node.get('alternative')?.children[0]
      const test = node.get('condition')
      const then = body(node.get('consequence'), 'give')
      // There is a `when` only if both branches exist and the test is no `let`. In the other cases
      // the possible values are listed without one, and what the test does or names goes to the
      // head of the first.
      if (other && test && !/^let_/.test(test.type))
        return { is: 'choice', when: expression(test), of: [part(then), expression(other)] }
      return {
        is: 'choice',
        of: [part([...condition(test), ...then]), ...(other ? [expression(other)] : [])],
      }
    }
    case 'match_expression': {
      const matched = expression(node.get('value'))
      // Built from the last arm backwards, so that each step already has what applies if its own
      // arm is not meant. `match flag { true => a, false => b }` starts with `b` and then becomes
      // a choice between `a` and `b` when `flag` holds.
      return (node.get('body')?.children ?? []).reduceRight<Expression>((others, arm) => {
        const value = arm.get('value')
        // An arm gives its value to the `match`, but `None => return missing()` has to remain a
        // `return`, since it ends the whole function.
        const inner: Statement[] =
          value?.type === 'block'
            ? body(value, 'give')
            : value?.type === 'return_expression'
              ? statement(value)
              : [{ is: 'give', value: expression(value) }]
        const own = part([...namesIn(matched, arm), ...inner])
        const when = testOf(node.get('value'), arm.get('pattern'))
        // A `match` in Rust covers all cases, so the last arm needs no test: it is what remains.
        if (others === nothing) return own
        // Arms that cannot be told apart are put in one flat list: `c`, then `b, c`, then `a, b,
        // c`. A choice that has a `when` is kept whole as one of the list, or its test would be
        // lost.
        return when && when !== nothing
          ? { is: 'choice', when, of: [own, others] }
          : { is: 'choice', of: [own, ...(others.is === 'choice' && !others.when ? others.of : [others])] }
      }, nothing)
    }
    case 'block':
      return part(body(node, 'give'))
    case 'unsafe_block':
      return expression(node.first('block'))
    case 'async_block':
      // Without the `leaves` that `part` sets: a `return` in an async block ends that block, not
      // the function around it.
      return { is: 'block', body: body(node.first('block'), 'give') }
    case 'binary_expression':
      return binary(
        node.get('operator')?.text ?? '',
        expression(node.get('left')),
        expression(node.get('right')),
      )
    case 'unary_expression':
      // `!` negates and a minus goes to `numberOf` together with its number. What remains, such as
      // `*user`, is read as `user`.
      return node.text.startsWith('!')
        ? { is: 'not', of: expression(node.children[0]) }
        : node.text.startsWith('-')
          ? numberOf(node.text)
          : expression(node.children[0])
    case 'type_cast_expression':
      // The type in `body = Vec<Car>` of an attribute arrives here too: `withTypes` has made it
      // `body = () as Vec<Car>`, because a generic type alone is no expression.
      return { is: 'typed', of: expression(node.get('value')), type: type(node.get('type')) }
    case 'reference_expression':
      return expression(node.get('value'))
    case 'try_expression':
    case 'await_expression':
      // `find(id).await?` is read as `find(id)`: neither waiting nor passing on an error changes
      // what is meant.
      return expression(node.children[0])
    default:
      // The children are still read, so calls inside an unknown form remain visible.
      return { is: 'other', parts: node.children.map(expression) }
  }
}

/** `(status = 404, body = Problem)`, `("token" = [])`: attributes say so many things by names. */
function pairsIn({ children }: Syntax): Expression | undefined {
  // The first child decides for all of them. A later one that is no pair becomes an entry without
  // a key.
  if (children[0]?.type !== 'assignment_expression') return undefined
  const entries = children.map((one) => {
    const [left, value] = [one.get('left'), one.get('right')]
    if (!left) return { value: expression(one) }
    // A bare `status` is a key and no variable, so it becomes a text, just as the quoted `"token"`
    // does.
    const key = left.type === 'identifier' ? ({ is: 'text', value: left.text } as const) : expression(left)
    return { key, value: expression(value) }
  })
  return { is: 'object', entries }
}

/** Whether an arm of `match` is meant; `nothing` where only the running program knows. */
function testOf(matched: Syntax | undefined, arm: Syntax | undefined): Expression | undefined {
  // A guard such as `if count > 3` is not looked into, so its arm stays undecided even where the
  // pattern alone could be told.
  if (arm?.get('condition')) return nothing
  const pattern = arm?.children[0]
  return matched && pattern && isOfPattern(matched, pattern)
}

function isOfPattern(matched: Syntax, pattern: Syntax): Expression {
  if (pattern.type === 'boolean_literal') {
    const of = expression(matched)
    // `true` needs no comparison: what is matched is itself the test, and `false` is its opposite.
    return pattern.text === 'true' ? of : { is: 'not', of }
  }
  // `match (first.is_empty(), second.is_empty()) { (true, false) => … }`
  if (pattern.type === 'tuple_pattern' && matched.type === 'tuple_expression') {
    const of = pattern.children.map((one, at) => isOfPattern(matched.children[at] ?? matched, one))
    // Each place is tested against the value in the same position. With another number of places,
    // as in `(true, ..)` against three values, positions no longer correspond and nothing can be
    // said.
    return of.length === matched.children.length ? { is: 'choice', holds: 'all', of } : nothing
  }
  const choices = pattern.type === 'or_pattern' ? pattern.children : [pattern]
  const tests = choices.map((one) => (/_pattern$/.test(one.type) ? one.get('type') : one))
  // `Role::Admin | Role::Owner` is one test for both. If a single choice is a plain name, which
  // takes any value, the whole pattern is undecided.
  const isTold = tests.every((one) => one && (/literal$/.test(one.type) || isOwnChoice(one)))
  if (!isTold) return nothing
  const test = isOneOf(expression(matched), tests.map(expression))
  // `Error::Store(StoreError::Missing) => …` is meant for some of these only.
  const isWhole = choices.every(({ children }) =>
    children.every((one) => !/::|"|\d/.test(one.text) || one.field),
  )
  // With `nothing` beside it, the test is needed but not enough. `Answer::Page(page)` is whole,
  // because `page` merely names what is held.
  return isWhole ? test : { is: 'choice', holds: 'all', of: [test, nothing] }
}

/** `name[1..]`, `name[1..name.len() - 1]` */
function partOf(of: Syntax, range: Syntax): Expression {
  const [, from = '', to = ''] = /^([^.]*)\.\.(?!=)(.*)$/s.exec(range.text) ?? []
  // Counted from its end, as other languages write it.
  const [, beforeEnd] = /\.len\(\)\s*-\s*(\d+)$/.exec(to) ?? []
  // `1..name.len() - 1` gives `1` and `-1`, `..3` gives `0` and `3`, and `1..` gives only `1`, as
  // an open end adds no bound.
  const bounds = [from || '0', ...(to ? [beforeEnd === undefined ? to : `-${beforeEnd}`] : [])]
  const args = [expression(of), ...bounds.map(numberOf)].map((value) => ({ value }))
  return { is: 'call', to: { is: 'name', name: '[:]' }, args, line: range.line }
}

/** `json!({ "name": user.name })`, written as pairs. */
const dataOf = (pairs: Syntax | undefined): Expression => ({
  is: 'object',
  entries: (pairs?.children ?? []).map((pair) => ({
    key: expression(pair.children[0]),
    value: expression(pair.children[1]),
  })),
})

function macro(node: Syntax): Expression {
  const name = (node.get('macro')?.text ?? '').split('::').at(-1)!
  const tokens = node.first('token_tree')
  if (name === 'json') {
    // The data is first written as Rust, since `json!` takes what is no Rust expression. Once
    // parsed, a call of `jsonObject` becomes an object in `expression`, and one of `jsonNull`
    // becomes null.
    const data = jsonAsRust(tokens?.text.slice(1, -1) ?? '')
    const read = parse('rust', `fn data() { ${data} }`).first('function_item')?.get('body')?.children[0]
    return read ? expression(read.type === 'expression_statement' ? read.children[0] : read) : nothing
  }
  // `stringify!(shelf)`
  if (name === 'stringify') return { is: 'text', value: tokens?.text.slice(1, -1).trim() ?? '' }
  // Only from here on are the tokens read as arguments; what `json!` and `stringify!` take need
  // not be any.
  const args = argumentsIn(tokens)
  if (name === 'vec') return { is: 'list', items: args.map(({ value }) => value) }
  if (name === 'format') return formatted(args)
  if (name === 'concat') return { is: 'joined', parts: args.map(({ value }) => value) }
  // The `!` stays in the name, so the macro `route!` is not taken for a function `route`.
  return { is: 'call', to: { is: 'name', name: `${name}!` }, args, line: node.line }
}

/** `format!("{}/users/{id}", base)` */
function formatted([first, ...rest]: Argument[]): Expression {
  if (first?.value.is !== 'text') return nothing
  // Two brackets stand for one: `"/users/{{id}}"`.
  const parts = first.value.value.split(/(\{\{|\}\}|\{[^{}]*\})/).map((part): Expression => {
    // The group in the pattern makes `split` keep the places: `"{}/users/{id}"` comes as an empty
    // text, `{}`, `/users/`, `{id}` and another empty text.
    if (!/^\{.*\}$/.test(part)) return { is: 'text', value: part.replace(/^(.)\1$/, '$1') }
    // How a value is to be written does not matter here: `{id:>4}` is `id`, and `{:?}` has no
    // name.
    const name = part.slice(1, -1).replace(/:.*$/, '')
    if (name && !/^\d+$/.test(name)) {
      // `{id}` means the argument `id = …` if one is given, and otherwise the variable of that
      // name.
      return rest.find((one) => one.name === name)?.value ?? { is: 'name', name }
    }
    // Taken off the front, so that the next `{}` gets the argument after it. When none is left,
    // the place is `nothing`.
    return rest.shift()?.value ?? nothing
  })
  return { is: 'joined', parts }
}
