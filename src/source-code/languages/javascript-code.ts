/*
 * Turns the syntax tree of JavaScript or TypeScript into the plain model of `../code`: statements,
 * expressions, functions and types. `statements` and `expression` are the two ways in and call
 * each other down the tree, with `functionCode`, `typeCode` and `pattern` reading what has a shape
 * of its own. A statement of an unknown kind is dropped, whereas an unknown expression is kept as
 * `other` with its children read, so calls deep inside one are still found. No state outlives a
 * call, but some steps add to a `FunctionCode` or `TypeCode` that was just built, so their order
 * counts.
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
  type Statement,
  type Type,
  type TypeCode,
  type Way,
} from '../code'
import type { Syntax } from '../syntax'
import { fieldsToldIn, toldOf } from './javascript-docs'
import {
  aliasCode,
  annotated,
  constantOf,
  fieldsOf,
  isDoc,
  isOptional,
  nameOf,
  plainLimits,
  stringOf,
  type,
  typeNames,
  typesIn,
} from './javascript-types'
import {
  added,
  binary,
  branches,
  docsOf,
  emptyFunction,
  emptyType,
  isOneOf,
  maybe,
  nameOnly,
  taken,
  unescaped,
} from './reading'

/**
 * Gives the same flat list for `if (a) return b` and `if (a) { return b }`, so callers needn't
 * care about braces. A missing body gives an empty list.
 */
function block(node: Syntax | undefined): Statement[] {
  if (!node) return []
  if (node.type !== 'statement_block') return statements(node)
  // The call is wrapped because `flatMap` also passes an index, which would land in the `doc`
  // parameter of `statements`.
  return node.children.flatMap((child) => statements(child))
}

/**
 * `const add: RequestHandler<Params, Answer, Body> = (req, res) => …` says what Express hands over. What it says of a query
 * is mostly what that might have, though all of it stands there as needed.
 */
function typeHandler({ parameters: [request, response] }: FunctionCode, declared: Type | undefined): void {
  if (declared?.is !== 'named' || !/^(?:\w+\.)?RequestHandler$/.test(declared.name)) return
  const [, answer] = declared.of
  // `??=` lets a type written at the parameter itself win. With `RequestHandler<Params, Answer,
  // Body, Query>` the request becomes `express.Request<Params, Answer, Body>`, the fourth argument
  // being cut off by `slice(0, 3)`.
  if (request && declared.of.length > 0) request.type ??= named('express.Request', declared.of.slice(0, 3))
  if (response && answer) response.type ??= named('express.Response', [answer])
}

/**
 * One node may give none, one or several statements, hence the list. `doc` and `marks` come from
 * the caller because they stand outside the node; `doc` goes to functions and types, `marks` to
 * types alone.
 */
export function statements(node: Syntax | undefined, doc?: string, marks: Mark[] = []): Statement[] {
  if (!node) return []
  switch (node.type) {
    case 'lexical_declaration':
    case 'variable_declaration':
      return node.every('variable_declarator').map((one): Statement => {
        const value = one.get('value')
        const read = value && expression(value)
        // The comment stands before `const`, out of reach of the arrow function that `expression`
        // has read, so it is added afterwards. In `const a = () => 1, b = () => 2` both functions
        // get it.
        if (read?.is === 'function' && doc) read.code.doc = doc
        const declared = annotated(one.get('type'))
        // Must follow the reading of the value, as it fills in types on the parameters of the
        // function just built.
        if (read?.is === 'function') typeHandler(read.code, declared)
        return {
          is: 'let',
          to: pattern(one.get('name')),
          type: declared,
          value: read,
          ...(node.text.startsWith('const') && { fixed: true }),
        }
      })
    case 'function_declaration':
    case 'generator_function_declaration':
    case 'function_signature':
      // A signature without a body gives nothing, so an overloaded function appears once, by its
      // implementation. `export default function () {}` has no name and is called `default`.
      return node.type === 'function_signature'
        ? []
        : [{ is: 'function', code: functionCode(node, node.get('name')?.text ?? 'default', doc) }]
    case 'class_declaration':
    case 'abstract_class_declaration':
    case 'interface_declaration':
    case 'enum_declaration':
    case 'type_alias_declaration':
      return [{ is: 'type', code: typeCode(node, doc, marks) }]
    case 'ambient_declaration':
    // A comment before `export` belongs to what is exported, so `doc` is passed on to the
    // children. Within a `declare global` block, expression statements are left out, the form in
    // which `fromExpression` may meet a namespace.
    case 'export_statement':
      // `declare global { … }` defines types for all files; what it adds to those of packages stands in a namespace.
      return node.children.flatMap((child) =>
        child.type === 'statement_block'
          ? child.children.flatMap((one) => (one.type === 'expression_statement' ? [] : statements(one)))
          : statements(child, doc),
      )
    case 'internal_module':
      return namespace(node)
    case 'expression_statement': {
      // A comment can be the first child, so the first child that isn't one is taken. With nothing
      // else there, the statement gives nothing.
      const inner = node.children.find((child) => child.type !== 'comment')
      return inner ? fromExpression(inner) : []
    }
    case 'return_statement':
      return [{ is: 'return', value: node.children[0] && expression(node.children[0]) }]
    case 'throw_statement':
      return [{ is: 'throw', value: node.children[0] && expression(node.children[0]) }]
    case 'if_statement': {
      // The alternative is the `else` clause, and its first child is what runs. For `else if` that
      // is another `if_statement`, which `block` reads as a nested branch. Without an `else` this
      // stays undefined, which differs from the empty list that `else {}` gives.
      const other = node.get('alternative')?.children[0]
      const when = expression(node.get('condition'))
      return [branches(when, givenBack(when, block(node.get('consequence'))), other && block(other))]
    }
    // `for … of` and `for … in` share this node type, so the operator decides whether values or
    // keys are gone through.
    case 'for_in_statement':
      return [
        {
          is: 'each',
          to: pattern(node.get('left')),
          over:
            node.get('operator')?.text === 'in' ? keysOf(node.get('right')) : expression(node.get('right')),
          body: block(node.get('body')),
        },
      ]
    case 'for_statement':
      // A loop that `counted` can't recognize keeps just its body, as something that may happen;
      // its start, condition and step aren't read.
      return [counted(node) ?? maybe(block(node.get('body')))]
    case 'while_statement':
    case 'do_statement':
      return [maybe(block(node.get('body')))]
    case 'try_statement':
      // The body counts as `maybe` when there is a `catch`: without one, a failure leaves the
      // function and nothing after it runs. What stands in `finally` is put behind both as plain
      // statements, since it runs whether or not something failed.
      return [
        // What may fail before it returns is followed by what catches that.
        { is: 'block', body: block(node.get('body')), ...(node.get('handler') && { maybe: true }) },
        ...caught(node.get('handler')),
        ...block(node.get('finalizer')?.get('body')),
      ]
    case 'switch_statement':
      return [{ is: 'ways', ways: casesOf(node) }]
    case 'statement_block':
    case 'labeled_statement':
    case 'ERROR':
      return [{ is: 'block', body: node.children.flatMap((child) => statements(child)) }]
    // These come without an expression statement around them when `changing` hands `block` the
    // body of an arrow function that has no braces.
    case 'call_expression':
    case 'assignment_expression':
      return fromExpression(node)
    // What stands after it is for the others.
    case 'continue_statement':
      // Like a throw, it ends this path: after `if (!user) continue`, the rest of the loop's body
      // holds for the turns that do have a user.
      return [{ is: 'throw' }]
    // `break` ends up here as well, so it leaves no trace in the ways that `casesOf` builds.
    default:
      return []
  }
}

/** `if (!user) return user` gives nothing back. */
function givenBack(when: Expression, body: Statement[]): Statement[] {
  const [only, another] = body
  const missed = when.is === 'not' && when.of.is === 'name' ? when.of.name : undefined
  const isSame = !another && only?.is === 'return' && only.value?.is === 'name' && only.value.name === missed
  return isSame ? [{ is: 'return', value: { is: 'constant', value: null } }] : body
}

function caught(handler: Syntax | undefined): Statement[] {
  if (!handler) return []
  const parameter = handler.get('parameter')
  const error = pattern(parameter)
  const catches = typeof error === 'string' ? error : ''
  const body = handler.get('body')
  // Tells whether the failure ends here: either the `catch` takes no parameter, or `handsOn` finds
  // that the named error isn't passed along. A destructured error has no single name to follow, so
  // it isn't marked as kept.
  const isKept = !parameter || (catches !== '' && body !== undefined && !handsOn(body, catches))
  return [
    { is: 'block', body: block(body), maybe: true, catches, ...(isKept && { errors: [named('Throwable')] }) },
  ]
}

/** Whether what was caught gets further, or what is said of it: `next(error)`, `response.status(error.status)` */
function handsOn(node: Syntax, error: string): boolean {
  // The shorthand form is needed for `{ error }`, where the name is key and value in one.
  if (node.type === 'identifier' || node.type === 'shorthand_property_identifier') return node.text === error
  // Answers at once, without going down to the object, where the bare name would count as handed
  // on. So `error.message` alone gives false, while `error.status` gives true.
  if (node.type === 'member_expression' && node.get('object')?.text === error)
    return !/^(?:message|stack|name)$/.test(node.get('property')?.text ?? '')
  // Whatever is inside a logging call is skipped, so `console.error(error)` doesn't count. The
  // test looks for `console`, `log` or `logger` as a whole word in the called expression, in upper
  // or lower case.
  const isLogged =
    node.type === 'call_expression' && /\b(?:console|log(?:ger)?)\b/i.test(node.get('function')?.text ?? '')
  // Asking what an error is doesn't hand it on. In `if (error instanceof Missing) next(error)` the
  // condition is passed over, but `next(error)` still makes the answer true.
  const isCompared = /^(?:[!=]==?|instanceof)$/.test(node.get('operator')?.text ?? '')
  return !isLogged && !isCompared && node.children.some((one) => handsOn(one, error))
}

/** `for (const name in routes)` goes through `Object.keys(routes)`. */
const keysOf = (node: Syntax | undefined): Expression => ({
  is: 'call',
  to: { is: 'member', of: { is: 'name', name: 'Object' }, name: 'keys' },
  args: [{ value: expression(node) }],
  line: node?.line ?? 1,
})

/** `for (let i = 0; i < routes.length; i++)` goes through them one by one. */
function counted(node: Syntax): Statement | undefined {
  const said = node.get('condition')
  // The condition may come wrapped in a statement of its own, which has to be taken off before its
  // operands can be read.
  const test = said?.type === 'expression_statement' ? said.children[0] : said
  const [index, most] = [test?.get('left'), test?.get('right')]
  const over = most?.get('property')?.text === 'length' ? most.get('object') : undefined
  // `<`, `!=` and `!==` against a `length` stop after the last element; `<=` isn't accepted.
  const isBelow = /^(?:<|!==?)$/.test(test?.get('operator')?.text ?? '')
  if (index?.type !== 'identifier' || !over || !isBelow) return undefined
  const step = node.get('increment')?.text ?? ''
  // With `++` removed, both `i++` and `++i` leave `i`. A step such as `i += 2` leaves more than
  // the name, so the loop isn't taken as going one by one.
  if (step.replace('++', '') !== index.text) return undefined
  // Such a loop gives its elements no name, so just the index is recorded, as `key`.
  return { is: 'each', to: '', key: index.text, over: expression(over), body: block(node.get('body')) }
}

function casesOf(node: Syntax): Way[] {
  const subject = expression(node.get('value'))
  // Collects the labels since the last body. For `case 'a': case 'b': return x` the first label
  // waits here, and the second one's body gets a condition for both.
  let values: Expression[] = []
  return (node.get('body')?.children ?? []).flatMap((part): Way[] => {
    const value = part.get('value')
    if (value) values.push(expression(value))
    const written = part.all('body')
    // A case without a body shares the next one's.
    if (written.length === 0 && value) return []
    // `default` has no value and so no `when`; labels that fall through into it need no condition
    // either, since `default` takes them anyway.
    const way = { ...(value && { when: isOneOf(subject, values) }), body: written.flatMap(block) }
    // Assigning a new array, rather than emptying the old one, leaves the list already given to
    // `isOneOf` untouched.
    values = []
    return [way]
  })
}

/** `export namespace Shop { export type Order = … }`: a type with others in it, and what else it defines. */
function namespace(node: Syntax): Statement[] {
  const body = block(node.get('body'))
  // The types are gathered for `inner` but also stay in `body`, so they come out twice: inside the
  // namespace's own type and as statements after it.
  const inner = body.flatMap((one) => (one.is === 'type' ? [one.code] : []))
  const name = node.get('name')?.text ?? ''
  // A dotted or quoted name doesn't match, and a namespace without types has nothing to hold; in
  // both cases its statements are passed on with no type around them.
  return inner.length > 0 && /^\w+$/.test(name)
    ? [{ is: 'type', code: { ...emptyType(node, 'interface', name), inner } }, ...body]
    : body
}

/** `users.forEach((user) => { delete user.password })` changes what it goes through, as a loop does. */
function changing(node: Syntax): Statement | undefined {
  const [to, given] = [node.get('function'), node.get('arguments')?.children ?? []]
  // Comments among the arguments are left out first, so that `another` really means a second
  // argument, which rules the loop out.
  const [change, another] = given.filter(({ type }) => type !== 'comment')
  const isLoop = to?.get('property')?.text === 'forEach' && change?.type === 'arrow_function' && !another
  const body = isLoop ? change.get('body') : undefined
  // `user => …` has a single `parameter`, `(user) => …` a list of `parameters`. With a type, the
  // name is in the `pattern` inside.
  const item = isLoop ? (change.get('parameter') ?? change.get('parameters')?.children[0]) : undefined
  const name = item?.get('pattern')?.text ?? item?.text ?? ''
  // A `return` in the callback ends one turn, but as part of a loop it would read as ending the
  // function around it, so such callbacks stay calls. The name must be made of word characters,
  // which also lets it go into the expression below unescaped.
  if (!body || !/^\w+$/.test(name) || /\breturn\b/.test(body.text)) return undefined
  // A callback that doesn't assign to or delete a member of its item, such as `(user) =>
  // send(user)`, remains an ordinary call.
  if (!new RegExp(`\\b${name}\\.\\w+ = |delete ${name}\\.`).test(body.text)) return undefined
  return { is: 'each', to: name, over: expression(to?.get('object')), body: block(body) }
}

/**
 * Reads an expression whose value isn't used. Here an assignment becomes `set`, a statement;
 * inside another expression, `expression` makes it `put`. In `a = b = c` the outer one is `set`
 * and the inner one `put`.
 */
function fromExpression(node: Syntax): Statement[] {
  const loop = node.type === 'call_expression' ? changing(node) : undefined
  if (loop) return [loop]
  if (node.type === 'assignment_expression') {
    return [{ is: 'set', to: expression(node.get('left')), value: expression(node.get('right')) }]
  }
  // `a = 1, b = 2` gives one statement for each part, in order.
  if (node.type === 'sequence_expression') return node.children.flatMap(fromExpression)
  // `isOne ? (path += '/:id') : null` does something on one way only.
  if (node.type === 'ternary_expression') {
    const [then, otherwise] = [node.get('consequence'), node.get('alternative')]
    return [
      branches(
        expression(node.get('condition')),
        then ? fromExpression(then) : [],
        otherwise && fromExpression(otherwise),
      ),
    ]
  }
  if (node.type === 'parenthesized_expression' && node.children[0]) return fromExpression(node.children[0])
  // A namespace that isn't exported reaches this function as an expression.
  if (node.type === 'internal_module') return namespace(node)
  return [{ is: 'do', value: expression(node) }]
}

const isBinary = (node: Syntax | undefined, operator: string): node is Syntax =>
  node?.type === 'binary_expression' && node.get('operator')?.text === operator

/** The parser takes a tagged text with a type for comparisons: sql<number>`count(*)`, sql<string | null>`max(name)`. */
function taggedCall(node: Syntax): Expression | undefined {
  const left = node.get('left')
  // `<` and `>` bind tighter than `|`, so the second example is parsed as (sql < string) | (null >
  // text), with the closing `>` on the right side. The first is (sql < number) > text, where the
  // node itself is that `>`.
  const after = isBinary(node, '|') ? node.get('right') : node
  if (!isBinary(left, '<') || !isBinary(after, '>')) return undefined
  const orNull = after !== node
  const [tag, type, said] = [left.get('left'), left.get('right'), after.get('right')]
  // With a `|`, the part before `>` has to be `null`; otherwise this is left to be read as
  // ordinary operators.
  if (!tag || !type || !said || (orNull && after.get('left')?.text !== 'null')) return undefined
  const of = named(type.text)
  // More may follow the text, as in sql<number>`count(*)`.as('total'), where the parser puts the
  // whole chain to the right of `>`. Hence the call takes the place of the text at the chain's
  // beginning, not of the whole right side.
  return withStart(said, (template) => ({
    is: 'call',
    to: expression(tag),
    args: [{ value: expression(template) }],
    types: [orNull ? { is: 'nullable', of } : of],
    line: template.line,
  }))
}

/** With something else in place of the text that an expression begins with. */
function withStart(node: Syntax, change: (template: Syntax) => Expression): Expression | undefined {
  if (node.type === 'template_string') return change(node)
  const inner = node.get('function') ?? node.get('object')
  const start = inner && withStart(inner, change)
  // The node is read as usual and then its start is replaced, which keeps its arguments and member
  // name.
  const read = start && expression(node)
  if (read?.is === 'call') return { ...read, to: start! }
  return read?.is === 'member' ? { ...read, of: start! } : undefined
}

export function expression(node: Syntax | undefined): Expression {
  if (!node) return nothing
  switch (node.type) {
    case 'jsx_element':
    case 'jsx_self_closing_element':
    case 'jsx_fragment':
      // A server that gives it back answers with a page.
      return { is: 'text', value: '<html>' }
    case 'string':
    case 'number':
    case 'true':
    case 'false':
    case 'null':
      return constantOf(node)
    case 'regex': {
      // The text is the literal as written, with slashes and flags.
      const source: Expression = { is: 'text', value: node.text }
      return { is: 'call', to: { is: 'name', name: 'RegExp' }, args: [{ value: source }], line: node.line }
    }
    case 'template_string': {
      const parts = node.children.map(
        (part): Expression =>
          part.type === 'template_substitution'
            ? expression(part.children[0])
            : { is: 'text', value: unescaped(part.text) },
      )
      if (parts.length === 0) return { is: 'text', value: '' }
      // `${count}` is a text, whatever stands in it.
      const isSaid = parts.some(({ is }) => is === 'text')
      return { is: 'joined', parts: isSaid ? parts : [...parts, { is: 'text', value: '' }] }
    }
    // `undefined` stays a name here. It becomes `null` just beside an operator, through
    // `compared`.
    case 'undefined':
    case 'meta_property':
    case 'identifier':
    case 'this':
    case 'super':
    case 'import':
    case 'shorthand_property_identifier':
      return { is: 'name', name: node.text }
    case 'member_expression':
      return {
        is: 'member',
        of: expression(node.get('object')),
        name: node.get('property')?.text ?? '',
        ...(node.first('optional_chain') && { isIfThere: true }),
      }
    case 'subscript_expression':
      return { is: 'item', of: expression(node.get('object')), at: expression(node.get('index')) }
    case 'call_expression':
    case 'new_expression': {
      const given = node.get('arguments')
      // A tagged template has the template itself where other calls have a list, so it becomes the
      // one argument.
      const args: Argument[] =
        given?.type === 'template_string'
          ? [{ value: expression(given) }]
          : (given?.children ?? []).filter(({ type }) => type !== 'comment').map(argument)
      const to = expression(node.get('function') ?? node.get('constructor'))
      // `Reflect.deleteProperty(user, 'password')`
      const [owner, name] = args
      // Requires the member's name as literal text; with a computed name the member isn't known
      // and this stays an ordinary call.
      if (node.get('function')?.text === 'Reflect.deleteProperty' && owner && name?.value.is === 'text')
        return withoutMember(owner.value, name.value.value)
      const types = typesIn(node.get('type_arguments'))
      // A chain of calls is one line's thing each: the one that its method's name stands on.
      const line = (node.get('function')?.get('property') ?? node).line
      return { is: 'call', to, args, ...(types && { types }), makes: node.type === 'new_expression', line }
    }
    case 'object':
      return { is: 'object', entries: node.children.flatMap(entry) }
    case 'array':
      return { is: 'list', items: itemsIn(node) }
    case 'arrow_function':
    case 'function_expression':
    case 'function':
    case 'generator_function':
      return { is: 'function', code: functionCode(node, node.get('name')?.text ?? '') }
    case 'class': {
      // `module.exports = class { … }`
      const name = node.get('name')?.text ?? `class ${node.line}`
      // `name` has to come after the spread, to replace the `default` that `typeCode` gives a
      // nameless class.
      const code = { ...typeCode(node, undefined, []), name }
      return {
        is: 'block',
        body: [
          { is: 'type', code },
          { is: 'give', value: { is: 'name', name } },
        ],
      }
    }
    case 'ternary_expression':
      return {
        is: 'choice',
        when: expression(node.get('condition')),
        of: [expression(node.get('consequence')), expression(node.get('alternative'))],
      }
    case 'binary_expression':
      // The special forms come first, as each gives undefined when it doesn't apply, and `binary`
      // takes what is left. In the other order `typeof name === 'string'` would be read as a plain
      // comparison of two values.
      return (
        taggedCall(node) ??
        typeTest(node) ??
        memberTest(node) ??
        thingTest(node) ??
        binary(node.get('operator')?.text ?? '', compared(node.get('left')), compared(node.get('right')))
      )
    case 'unary_expression': {
      const of = expression(node.get('argument'))
      const operator = node.get('operator')?.text ?? ''
      if (operator === '!') return { is: 'not', of }
      // `delete user.password` is read as setting the member to `undefined`; deleting by index,
      // `delete users[id]`, falls through to `other`.
      if (operator === 'delete' && of.is === 'member') return withoutMember(of.of, of.name)
      // Makes `-5` one constant instead of an operation on 5, which `typeCode` needs to count on
      // from a negative enum value.
      if (operator === '-' && of.is === 'constant' && typeof of.value === 'number')
        return { is: 'constant', value: -of.value }
      // `+`, `-` and `~` tell that a number comes out. For operators such as `typeof` and `void`
      // no result is stated.
      return { is: 'other', parts: [of], ...(/^[+~-]$/.test(operator) && { gives: 'number' }) }
    }
    // `app.get(Settings<All>)`
    case 'instantiation_expression':
      return expression(node.children[0])
    case 'as_expression':
    case 'satisfies_expression': {
      // `as const`, `as any` and `satisfies` don't give the value another useful type, so the
      // value is read alone.
      const [value, as] = node.children
      return as && as.text !== 'const' && as.text !== 'any' && node.type === 'as_expression'
        ? { is: 'typed', of: expression(value), type: type(as) }
        : expression(value)
    }
    // `<Router>found`
    case 'type_assertion':
      // The type stands first in this form, so the value is the last child.
      return expression(node.children.at(-1))
    // These are seen through: `await load()` reads as `load()`. That loses the dots of a spread,
    // so `argument`, `entry` and `itemsIn` look at the node's type themselves.
    case 'await_expression':
    case 'parenthesized_expression':
    case 'non_null_expression':
    case 'spread_element':
    case 'yield_expression':
      return expression(node.children.find(({ type }) => type !== 'comment'))
    case 'augmented_assignment_expression': {
      const to = expression(node.get('left'))
      // `total += price` becomes putting the sum of `total` and `price` into `total`; the target
      // is therefore used twice, once to write and once to read.
      return { is: 'put', to, value: added(node.get('operator')?.text, to, expression(node.get('right'))) }
    }
    case 'assignment_expression':
      return { is: 'put', to: expression(node.get('left')), value: expression(node.get('right')) }
    default:
      return { is: 'other', parts: node.children.map(expression) }
  }
}

/** `delete user.password` */
const withoutMember = (of: Expression, name: string): Expression => ({
  is: 'put',
  to: { is: 'member', of, name },
  value: { is: 'name', name: 'undefined' },
})

/** A comparison with `undefined` is read as one with `null`. */
const compared = (node: Syntax | undefined): Expression =>
  node?.type === 'undefined' ? { is: 'constant', value: null } : expression(node)

/** `typeof name === 'string'` tells something of whatever is looked at. */
function typeTest(node: Syntax): Expression | undefined {
  const [left, right] = [node.get('left'), node.get('right')]
  const operator = node.get('operator')?.text ?? ''
  const isTest = left?.type === 'unary_expression' && left.get('operator')?.text === 'typeof'
  // The text has to be on the right; `'string' === typeof name` is left to `binary`.
  if (!isTest || right?.type !== 'string' || !/^[!=]==?$/.test(operator)) return undefined
  const args = [expression(left.get('argument')), expression(right)].map((value) => ({ value }))
  const call: Expression = { is: 'call', to: { is: 'name', name: 'typeof' }, args, line: node.line }
  // `typeof id !== 'number'` becomes the negation of `typeof(id, 'number')`, so one form of the
  // test covers both operators.
  return operator.startsWith('!') ? { is: 'not', of: call } : call
}

/** `'list' in actions` asks what `Object.hasOwn` does, but for what all objects have. */
function memberTest(node: Syntax): Expression | undefined {
  if (node.get('operator')?.text !== 'in') return undefined
  // The operands swap places: `'list' in actions` becomes `Object.hasOwn(actions, 'list')`, with
  // the object first.
  const args = [expression(node.get('right')), expression(node.get('left'))].map((value) => ({ value }))
  const to: Expression = { is: 'member', of: { is: 'name', name: 'Object' }, name: 'hasOwn' }
  return { is: 'call', to, args, line: node.line }
}

/** `answer instanceof Buffer` */
function thingTest(node: Syntax): Expression | undefined {
  if (node.get('operator')?.text !== 'instanceof') return undefined
  const parts = [expression(node.get('left')), expression(node.get('right'))]
  return { is: 'other', parts, gives: 'boolean', isThing: true }
}

/**
 * `expression` drops the dots of `...rest`, so the flag is what tells it from `rest`.
 */
const argument = (node: Syntax): Argument => ({
  value: expression(node),
  ...(node.type === 'spread_element' && { spread: true }),
})

function entry(node: Syntax): Entry[] {
  switch (node.type) {
    case 'pair':
      return [{ key: keyOf(node.get('key')), value: expression(node.get('value')) }]
    case 'shorthand_property_identifier':
      return [{ key: { is: 'text', value: node.text }, value: expression(node) }]
    case 'spread_element':
      // An entry without a key is a spread: the members come from the value.
      return [{ value: expression(node) }]
    case 'method_definition': {
      const name = node.get('name')?.text ?? ''
      return [{ key: { is: 'text', value: name }, value: { is: 'function', code: functionCode(node, name) } }]
    }
    default:
      return []
  }
}

/**
 * `{ [name]: 1 }` has a key that must be evaluated, while `{ name: 1 }` and `{ 'name': 1 }` both
 * give the text `name`, without quotes.
 */
const keyOf = (node: Syntax | undefined): Expression =>
  node?.type === 'computed_property_name'
    ? expression(node.children[0])
    : { is: 'text', value: node?.type === 'string' ? stringOf(node) : (node?.text ?? '') }

/**
 * Gives a string for a plain name and an object for destructuring, so callers tell them apart by
 * `typeof`. Nested patterns come out nested, as parts are read by this same function.
 */
function pattern(node: Syntax | undefined): Pattern {
  if (!node) return ''
  switch (node.type) {
    case 'object_pattern': {
      const rest = node.first('rest_pattern')?.children[0]?.text
      // `key` is the member read and `to` what receives it. `{ id }` has both the same, `{ id: key
      // }` gives key `id` and to `key`, and `{ id: key = 1 }` adds the value 1 as its default.
      const fields = node.children.flatMap((part) => {
        if (part.type === 'shorthand_property_identifier_pattern') return [{ key: part.text, to: part.text }]
        if (part.type === 'object_assignment_pattern') {
          const name = part.get('left')?.text ?? ''
          return [{ key: name, to: name, value: expression(part.get('right')) }]
        }
        if (part.type !== 'pair_pattern') return []
        const value = part.get('value')
        const key = part.get('key')
        const name = key?.type === 'string' ? stringOf(key) : (key?.text ?? '')
        return value?.type === 'assignment_pattern'
          ? [{ key: name, to: pattern(value.get('left')), value: expression(value.get('right')) }]
          : [{ key: name, to: pattern(value) }]
      })
      return { fields, ...(rest && { rest }) }
    }
    case 'array_pattern':
      return {
        items: node.children.flatMap((one, at) => [...passedOver(node, at), pattern(one)]),
        ...(node.children.at(-1)?.type === 'rest_pattern' && { rest: true }),
      }
    case 'assignment_pattern':
      // Gives the name without its default; `parameter` reads that default separately.
      return pattern(node.get('left'))
    case 'rest_pattern':
      return pattern(node.children[0])
    default:
      return node.text
  }
}

/** `const [, rest] = found`: a skipped element has no name, but keeps its position. */
function passedOver({ text, start, children }: Syntax, at: number): null[] {
  // Takes the text between the previous element, or the start of the pattern, and this one.
  // Positions in `children` count from the start of the source, so the pattern's own start is
  // subtracted.
  const before = text.slice((children[at - 1]?.end ?? start) - start, children[at]!.start - start)
  // One comma is expected between two elements and none before the first. In `[, rest]` the text
  // before `rest` splits into 2 pieces, less 1 makes one `null`; in `[a, , b]` the text before `b`
  // splits into 3, less 2 makes one. The lower bound of 0 matters because `Array` throws on a
  // negative length.
  return Array(Math.max(0, before.split(',').length - (at > 0 ? 2 : 1))).fill(null)
}

function functionCode(node: Syntax, name: string, doc?: string): FunctionCode {
  const given = node.get('parameters')
  const single = node.get('parameter')
  const body = node.get('body')
  const hidden = /private|protected/.test(node.first('accessibility_modifier')?.text ?? '')
  const returns = annotated(node.get('return_type'))
  // Doc comments are asked for types just where the code states no return type; otherwise `told`
  // is undefined and adds nothing to the parameters either.
  const told = returns ? undefined : toldOf(node)
  // `x => …` without parentheses has one `parameter` and no list.
  const parameters = single
    ? [{ name: single.text, marks: [] }]
    : (given?.children ?? []).filter(({ type }) => type !== 'comment').map(parameter)
  const limits = plainLimits(node)
  for (const one of parameters) {
    // A parameter's written type wins over what the docs tell, which is kept apart in `told`.
    if (!one.type) one.told = told?.parameters.get(one.name)
    else if (one.type.is === 'named') one.type = limits.get(one.type.name) ?? one.type
  }
  // An arrow function with an expression as body gets a `return` around it, so readers of `body`
  // see one form. `hasThis` leaves arrow functions out because their `this` is that of the code
  // around them; for others it is judged by the words in the body's text.
  return {
    ...emptyFunction(node, name),
    types: typeNames(node),
    parameters,
    returns,
    ...(told?.returns && { told: told.returns }),
    body: body && body.type !== 'statement_block' ? [{ is: 'return', value: expression(body) }] : block(body),
    ...(doc && { doc }),
    ...(hidden && { hidden }),
    ...(node.type === 'method_definition' && node.says('get') && { computed: true }),
    ...(node.type !== 'arrow_function' && /\b(?:this|super)\b/.test(body?.text ?? '') && { hasThis: true }),
  }
}

function parameter(node: Syntax): Parameter {
  // JavaScript has the bare pattern where TypeScript has a parameter around it.
  const inner = node.get('pattern') ?? node
  // A default stands in `value` on a TypeScript parameter, but inside the pattern in JavaScript,
  // as in `(page = 1)`.
  const value = node.get('value') ?? (inner.type === 'assignment_pattern' ? inner.get('right') : undefined)
  const to = pattern(inner)
  // A destructured parameter carries its pattern in `to`, as there is no one name for it. A
  // default makes it optional just as `?` does.
  return {
    name: typeof to === 'string' ? to : '',
    ...(typeof to !== 'string' && { to }),
    type: annotated(node.get('type')),
    ...(value && { value: expression(value) }),
    ...((node.type === 'optional_parameter' || value) && { optional: true }),
    ...(inner.type === 'rest_pattern' && { rest: true }),
    marks: marksOf(node),
  }
}

export const marksOf = (node: Syntax): Mark[] => node.every('decorator').map(mark)

function mark(node: Syntax): Mark {
  const inner = node.children[0]
  if (inner?.type !== 'call_expression') return nameOnly(node, inner?.text ?? '')
  return {
    name: inner.get('function')?.text ?? '',
    args: (inner.get('arguments')?.children ?? []).map(argument),
    line: node.line,
  }
}

/**
 * Reads the four sorts in turn, with aliases, enums and interfaces returning early; what follows
 * those returns is for classes. `outer` holds marks found outside the node, which are put before
 * its own.
 */
function typeCode(node: Syntax, doc: string | undefined, outer: Mark[]): TypeCode {
  const sort =
    node.type === 'type_alias_declaration'
      ? 'alias'
      : node.type === 'enum_declaration'
        ? 'enum'
        : node.type === 'interface_declaration'
          ? 'interface'
          : 'class'
  const code: TypeCode = {
    ...emptyType(node, sort, node.get('name')?.text ?? 'default'),
    parameters: typeNames(node),
    marks: [...outer, ...marksOf(node)],
    ...(node.type === 'abstract_class_declaration' && { abstract: true }),
    ...(doc && { doc }),
  }
  const body = node.get('body')
  if (sort === 'alias') return aliasCode(code, type(node.get('value')))
  if (sort === 'enum') {
    const choices = (body?.children ?? []).filter((part) => part.type !== 'comment')
    // `enum Level { Low = 1, Middle, High }`
    let next = 0
    const fields = choices.map((part): Field => {
      const name = part.get('name') ?? part
      const said = part.get('value')
      const value: Expression = said ? expression(said) : { is: 'constant', value: next }
      // A member without a value counts on from the one before. In the example, Low is 1 and sets
      // `next` to 2, so Middle is 2 and High is 3. A value read as a negative constant works too:
      // after `-1` comes 0.
      next = value.is === 'constant' && typeof value.value === 'number' ? value.value + 1 : next + 1
      return { name: name.type === 'string' ? stringOf(name) : name.text, value, marks: [] }
    })
    return { ...code, fields }
  }
  const heritage = node.first('class_heritage')
  const extended = heritage?.first('extends_clause')
  // Scripts without types name it alone.
  const only = heritage?.children.find(({ type }) => !type.endsWith('clause'))
  if (extended) code.bases.push(baseOf(extended.get('value'), extended.get('type_arguments')))
  else if (only) code.bases.push(baseOf(only))
  // An interface may extend several others, and each becomes a base.
  for (const one of node.first('extends_type_clause')?.all('type') ?? []) code.bases.push(type(one))
  if (sort === 'interface') return { ...code, fields: fieldsOf(body) }
  // Decorators are siblings that stand before their member, so they are held here until it comes.
  // Comments between the two skip the reset at the loop's end, so they don't part a decorator from
  // its member.
  let marks: Mark[] = []
  const docs = docsOf(body?.children ?? [], isDoc)
  for (const part of body?.children ?? []) {
    if (part.type === 'decorator') {
      marks.push(mark(part))
      continue
    }
    if (part.type === 'method_definition') {
      const name = nameOf(part.get('name'))
      const method = functionCode(part, name, docs.get(part))
      const own = name === 'constructor' ? ownParameters(part) : []
      if (name === 'constructor') code.fields.push(...fieldsToldIn(part))
      // TypeScript assigns such parameters to their fields before the constructor's own statements
      // go on, so these assignments are put in front of the body.
      const body = [...own.map(taken), ...method.body]
      code.methods.push({ ...method, body, marks: [...marks, ...marksOf(part)], fixed: part.says('static') })
      code.fields.push(...own)
    } else if (/field_definition$/.test(part.type)) {
      // The name and marks come after the spread because `field` leaves both empty. The name is
      // under `name` or `property`, depending on the grammar.
      code.fields.push({
        ...field(part, docs.get(part)),
        name: nameOf(part.get('name') ?? part.get('property')),
        marks: [...marks, ...marksOf(part)],
      })
    } else if (part.type === 'comment') continue
    // Without this, a member would pass its decorators on to the next one.
    marks = []
  }
  return code
}

/** `constructor(private readonly users: Users)` makes a field, too. */
const ownParameters = (maker: Syntax): Field[] =>
  (maker.get('parameters')?.children ?? [])
    .filter((one) => one.first('accessibility_modifier') || /^readonly\b/.test(one.text))
    .map((one) => ({
      name: one.get('pattern')?.text ?? '',
      type: annotated(one.get('type')),
      ...(isOptional(one) && { optional: true }),
      ...(isHidden(one) && { hidden: true }),
      marks: [],
    }))

const isHidden = (node: Syntax): boolean =>
  /private|protected/.test(node.first('accessibility_modifier')?.text ?? '')

/**
 * `extends Model<User>` gives a named type with its arguments. `extends mixin(Model)` has no name
 * to look up, so the expression itself is kept as the base.
 */
function baseOf(value: Syntax | undefined, types?: Syntax): Type {
  if (value && /identifier|member_expression/.test(value.type)) {
    return named(value.text, typesIn(types))
  }
  return { is: 'of-value', value: expression(value) }
}

/**
 * Fills in everything but the name and marks, which `typeCode` adds. A name with `#` hides the
 * field as `private` does.
 */
const field = (node: Syntax, doc?: string): Field => ({
  name: '',
  type: annotated(node.get('type')),
  ...(node.get('value') && { value: expression(node.get('value')) }),
  ...(isOptional(node) && { optional: true }),
  ...(node.says('static') && { fixed: true }),
  ...((isHidden(node) || /^#/.test(node.get('name')?.text ?? '')) && { hidden: true }),
  marks: [],
  ...(doc && { doc }),
})

/**
 * Spread elements are wrapped, since `[...users]` and `[users]` would otherwise read alike.
 */
const itemsIn = (node: Syntax): Expression[] =>
  node.children
    .filter(({ type }) => type !== 'comment')
    .map((one) => (one.type === 'spread_element' ? { is: 'spread', of: expression(one) } : expression(one)))
