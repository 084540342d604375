/*
 * Turns Python expressions, parameters, assignment targets and type annotations into the same
 * model that the PHP reader fills. `expression` is the centre and calls itself for the parts,
 * while `type` falls back to it for annotations that are really values, and `parameter` needs
 * both. What has no counterpart in the model becomes a call with a made-up name, such as `[:]` for
 * a slice, or `other` with its parts read on. The functions share no state, and a missing node
 * gives `nothing`, an unknown type or an empty name instead of an error.
 */
import {
  type Argument,
  type Expression,
  named,
  nothing,
  type Parameter,
  type Pattern,
  type Statement,
  type Type,
} from '../code'
import { parse, type Syntax } from '../syntax'
import { binary, emptyFunction, emptyType, isOneOf, numberOf, unescaped } from './reading'

// The expressions of Python, with the types that stand among them.

/** `CurrentUser = Annotated[User, Depends(user)]` names a type, too. */
export function namedType(node: Syntax): Statement[] {
  // A node that is no assignment leaves this undefined, which ends in the empty list below.
  const left = node.type === 'assignment' ? node.get('left') : undefined
  const right = node.get('right')
  const of = right?.type === 'subscript' ? right.get('value')?.text : undefined
  // `OrderId = NewType('OrderId', int)` is sent as what it is made of.
  const isNew = right?.type === 'call' && /^(?:\w+\.)?NewType$/.test(right.get('function')?.text ?? '')
  // Inside this function `named` hides the imported helper. The union test wants a lower-case
  // letter in the class names behind the first `|`, so `UUID | Order` is a type while flags such
  // as `READ | WRITE` stay a value.
  const named = isNew
    ? right.get('arguments')?.children[1]
    : (of && typesWithParts.test(of)) || (right && isUnion.test(right.text))
      ? right
      : undefined
  // Only a plain name can name a type; `self.key = Optional[str]` does not. The empty list tells
  // the caller that this is an ordinary assignment.
  if (left?.type !== 'identifier' || !named) return []
  return [{ is: 'type', code: { ...emptyType(node, 'alias', left.text), type: type(named) } }]
}

/** `OrderKey = UUID | str` */
const isUnion =
  /^(?:(?:[\w.]+\.)?[A-Z]\w*|str|int|float|bool|bytes|datetime)(?:\s*\|\s*(?:(?:[\w.]+\.)?[A-Z]\w*[a-z]\w*|str|int|float|bool|bytes|datetime|None))+$/

/**
 * Without this list any subscript, such as `settings['key']`, would pass for a type.
 */
const typesWithParts =
  /^(?:(?:typing|typing_extensions|t)\.)?(?:Annotated|Optional|Union|Literal|[Ll]ist|[Dd]ict|[Tt]uple|Sequence|Mapping)$/

/** `[shown(user) for user in users]`: as many as there are, each like the first. */
function comprehension(node: Syntax): Expression {
  // The loops are wrapped around the result from the inside out: `[line for order in orders for
  // line in order]` gives a loop over `orders` that holds a loop over `order` that gives `line`.
  // Conditions are not kept here; for dictionaries the callers look for them.
  const inner: Statement = { is: 'give', value: expression(node.get('body')) }
  const loops = node.every('for_in_clause').reduceRight(
    (body: Statement, loop): Statement => ({
      is: 'each',
      to: pattern(loop.get('left')),
      over: expression(loop.get('right')),
      body: [body],
    }),
    inner,
  )
  return { is: 'block', body: [loops], gives: 'all' }
}

/** `dict((name, value) for name, value in order.items() if value)` has some of them. */
function isOfSome(call: Syntax): boolean {
  const given = call.get('arguments')
  // In `dict(pair for pair in pairs)` the generator stands in place of the argument list, while in
  // `dict([pair for pair in pairs])` it is the first thing inside it.
  const pairs = given?.type === 'generator_expression' ? given : given?.children[0]
  return call.get('function')?.text === 'dict' && pairs?.first('if_clause') !== undefined
}

export function pattern(node: Syntax | undefined): Pattern {
  // What is not a list of targets is returned as its text, so `self.total` stays one name with a
  // dot.
  if (!node || !/_list$|^tuple|^list/.test(node.type)) return node?.text ?? ''
  // `resource, *paths`; what stands behind that counts from the end.
  const rest = node.children.findIndex(({ type }) => type === 'list_splat_pattern')
  if (rest < 0) return { items: node.children.map(pattern) }
  const first = node.children.slice(0, rest).map(pattern)
  // `first, *others` gives both names and `rest`. In `first, *middle, last` only `first` is kept,
  // since the position of `last` depends on how many values there are.
  const isLast = rest === node.children.length - 1
  return isLast
    ? { items: [...first, pattern(node.children[rest]!.children[0])], rest: true }
    : { items: first }
}

/** `'/%s/items' % name` */
function filled(text: string, values: Expression): Expression {
  const given = values.is === 'list' ? values.items : [values]
  // The text is cut at its placeholders: `'/%s/items'` gives `/` and `/items`, and the first value
  // goes between them. The group must not capture, or `split` would put the captured names among
  // the pieces. A placeholder without a value gets `nothing`.
  const pieces = text.split(/%(?:\(\w+\))?[sdr]/)
  return {
    is: 'joined',
    parts: pieces.flatMap((piece, index): Expression[] => [
      { is: 'text', value: piece },
      ...(index < pieces.length - 1 ? [given[index] ?? nothing] : []),
    ]),
  }
}

function stringOf(node: Syntax): Expression {
  // The letters have to stand before the opening quote, so `rb'…'` is raw but `'bar'` is not, as
  // its text starts with the quote.
  const raw = /^[a-z]*r/i.test(node.text)
  const isFormatted = /^[a-z]*f/i.test(node.text)
  const parts = node.children.flatMap((part): Expression[] => {
    if (part.type === 'string_content') {
      // In a raw string a backslash is a plain character, which matters for patterns such as
      // `r'\d+'`.
      const text = raw ? part.text : unescaped(part.text)
      // Two brackets stand for one: `f"/users/{{id}}/{kind}"`.
      return [{ is: 'text', value: isFormatted ? text.replace(/([{}])\1/g, '$1') : text }]
    }
    return part.type === 'interpolation' ? [expression(part.get('expression'))] : []
  })
  if (parts.length === 0) return { is: 'text', value: '' }
  // A lone `f'{name}'` stays `joined`, because it makes a text of whatever `name` holds.
  return parts.length === 1 && parts[0]!.is === 'text' ? parts[0]! : { is: 'joined', parts }
}

export function expression(node: Syntax | undefined): Expression {
  if (!node) return nothing
  switch (node.type) {
    case 'string':
      return stringOf(node)
    case 'concatenated_string':
      return { is: 'joined', parts: node.children.map(expression) }
    case 'integer':
    case 'float':
      return numberOf(node.text)
    case 'true':
    case 'false':
      return { is: 'constant', value: node.type === 'true' }
    case 'none':
      return { is: 'constant', value: null }
    case 'identifier':
      return { is: 'name', name: node.text }
    case 'attribute':
      return { is: 'member', of: expression(node.get('object')), name: node.get('attribute')?.text ?? '' }
    case 'subscript': {
      const [first] = node.all('subscript')
      // `name[:-3]` is a part of it.
      if (first?.type === 'slice') {
        const [from, to] = first.children.map(expression)
        // An open start leaves no child, so in `name[:-3]` the only child is the end. The 0 put in
        // front keeps the order of the arguments: the value, 0, -3. For `name[2:]` the end is
        // missing and is left out.
        const bounds = first.text.startsWith(':') ? [numberOf('0'), from] : [from, to]
        const values = [expression(node.get('value')), ...bounds.flatMap((one) => one ?? [])]
        const args = values.map((value) => ({ value }))
        return { is: 'call', to: { is: 'name', name: '[:]' }, args, line: node.line }
      }
      // `table[row, column]` has two subscripts, which become one list as the place; a single one
      // stands for itself.
      const [at = nothing, ...more] = node.all('subscript').map(expression)
      return {
        is: 'item',
        of: expression(node.get('value')),
        at: more.length > 0 ? { is: 'list', items: [at, ...more] } : at,
      }
    }
    case 'call': {
      // In a chain over several lines the call starts where the chain does; the attribute tells
      // the line of this very call.
      const line = (node.get('function')?.get('attribute') ?? node).line
      return {
        is: 'call',
        to: isOfSome(node) ? { is: 'name', name: 'dict of some' } : expression(node.get('function')),
        args: argumentsOf(node.get('arguments')),
        line,
      }
    }
    case 'pair':
      // A pair outside of a dictionary literal is the body of a dictionary comprehension. As a
      // list of two it fits the `dict` call that is made of one.
      return { is: 'list', items: [expression(node.get('key')), expression(node.get('value'))] }
    case 'dictionary':
      return {
        is: 'object',
        entries: node.children.flatMap((part) => {
          // An entry without a key stands for `**more`, whose own entries go among the others.
          if (part.type === 'dictionary_splat') return [{ value: expression(part.children[0]) }]
          if (part.type !== 'pair') return []
          return [{ key: expression(part.get('key')), value: expression(part.get('value')) }]
        }),
      }
    case 'list':
    case 'set':
      return { is: 'list', items: itemsIn(node) }
    case 'tuple':
    case 'expression_list':
      return { is: 'list', items: itemsIn(node), isTuple: true }
    // `{user.id: user for user in users}` is a dictionary of pairs; with an `if` it has some of them.
    case 'dictionary_comprehension':
      return {
        is: 'call',
        to: { is: 'name', name: node.first('if_clause') ? 'dict of some' : 'dict' },
        args: [{ value: comprehension(node) }],
        line: node.line,
      }
    case 'list_comprehension':
    case 'generator_expression':
    case 'set_comprehension':
      return comprehension(node)
    case 'lambda': {
      const code = emptyFunction(node, '')
      code.parameters = (node.get('parameters')?.children ?? []).flatMap(parameter)
      code.body = [{ is: 'return', value: expression(node.get('body')) }]
      return { is: 'function', code }
    }
    case 'conditional_expression':
      // Python writes the result first: in `a if test else b` the children are `a`, `test` and
      // `b`, so the condition is the second.
      return {
        is: 'choice',
        of: [expression(node.children[0]), expression(node.children[2])],
        when: expression(node.children[1]),
      }
    case 'boolean_operator':
    case 'binary_operator': {
      const [left, right] = [expression(node.get('left')), expression(node.get('right'))]
      const operator = node.get('operator')?.text ?? ''
      // Must come before the check for the other operators, which also takes `%` and would make a
      // call of it.
      if (operator === '%' && left.is === 'text') return filled(left.value, right)
      // Numbers, or `Path(__file__).parent / 'plugins'` and `all_names - others`
      // and rules that have to hold together: `IsGuest & IsReadOnly`, and `template % url`
      if (/^[-/&%]$/.test(operator)) {
        const args = [{ value: left }, { value: right }]
        return { is: 'call', to: { is: 'name', name: operator }, args, line: node.line }
      }
      return binary(operator, left, right)
    }
    case 'comparison_operator': {
      const operator = node.get('operators')?.text ?? ''
      const [left, right] = [node.children[0], node.children.at(-1)].map(expression)
      // `method in ('GET', 'HEAD')`
      if (/^(?:not )?in$/.test(operator) && right!.is === 'list') {
        // With the values written out, this is the same as comparing with each of them.
        const of = isOneOf(left!, right!.items)
        return operator === 'in' ? of : { is: 'not', of }
      }
      // `'id' in data`, `method in SAFE_METHODS`, `request.method in allowed`
      const isMethod = left!.is === 'member' && left!.name === 'method'
      // Names in capitals of at least two characters count as fixed collections. Both a name and a
      // member carry `name`, so `SAFE` and `config.SAFE` are treated alike.
      const isConstant = isMethod || /^[A-Z][A-Z_]+$/.test(right && 'name' in right ? `${right.name}` : '')
      // `'@' in address` looks for a part of a text.
      const isName = left!.is === 'text' && /^[\w-]*[a-z][\w-]*$/i.test(left!.value)
      if (/^(?:not )?in$/.test(operator) && (isName || isConstant)) {
        const to: Expression = { is: 'member', of: right!, name: 'has' }
        const asked: Expression = { is: 'call', to, args: [{ value: left! }], line: node.line }
        const found: Expression = { is: 'other', parts: [asked], gives: 'boolean' }
        return operator === 'not in' ? { is: 'not', of: found } : found
      }
      if (/^(?:not )?in$/.test(operator)) {
        // It is not known whether the right side is a text or a collection, so both sides are just
        // kept as parts with `isIn`.
        const found: Expression = { is: 'other', parts: [left!, right!], gives: 'boolean', isIn: true }
        return operator === 'in' ? found : { is: 'not', of: found }
      }
      // `place is None`, `found is True`
      if (/^is\b/.test(operator) && right!.is === 'constant')
        return { is: 'same', left: left!, right: right!, ...(operator === 'is not' && { not: true }) }
      return binary(operator, left!, right!)
    }
    case 'not_operator':
      return { is: 'not', of: expression(node.get('argument')) }
    case 'unary_operator':
      return numberOf(node.text)
    case 'await':
    case 'parenthesized_expression':
    case 'list_splat':
    case 'dictionary_splat':
    case 'yield':
    case 'type':
      // These only wrap a value. The stars are lost here, so `argumentsOf` and `itemsIn` have to
      // note them before.
      return expression(node.children.find(({ type }) => type !== 'comment'))
    case 'assignment':
      // In `a = b = load()` the right side of the first is again an assignment, and this leads
      // through to `load()`.
      return expression(node.get('right'))
    case 'named_expression':
      return { is: 'called', name: node.get('name')?.text ?? '', of: expression(node.get('value')) }
    default:
      return { is: 'other', parts: node.children.map(expression) }
  }
}

export function argumentsOf(node: Syntax | undefined): Argument[] {
  // In `any(user.active for user in users)` the generator stands in place of the list. Reading its
  // children would make several arguments out of one.
  if (node?.type === 'generator_expression') return [{ value: expression(node) }]
  return (node?.children ?? []).flatMap((part): Argument[] => {
    if (part.type === 'comment') return []
    if (part.type === 'keyword_argument') {
      return [{ name: part.get('name')?.text ?? '', value: expression(part.get('value')) }]
    }
    return [{ value: expression(part), ...(part.type.endsWith('_splat') && { spread: true }) }]
  })
}

export function parameter(node: Syntax): Parameter[] {
  if (node.type === 'identifier') return [{ name: node.text, marks: [] }]
  // What is neither a parameter nor starred, such as a comment, leaves nothing.
  if (!/parameter$|splat_pattern$/.test(node.type)) return []
  // `limit: int = 10` has a field for the name, but `limit: int` has not, so there the first child
  // is taken.
  const inner = node.type.startsWith('typed') ? (node.get('name') ?? node.children[0]) : node.get('name')
  // The stars may belong to the node itself, as in `*args`, or to the name inside a typed one, as
  // in `*args: int`. One star ends up as `rest: true`, two as `'named'`.
  const rest = /^(list|dictionary)_splat_pattern$/.exec(
    /splat_pattern/.test(node.type) ? node.type : (inner?.type ?? ''),
  )?.[1]
  const noted = node.get('type')
  const value = node.get('value')
  return [
    {
      name: (inner ?? node).text.replace(/^\*+/, ''),
      ...(noted && { type: type(noted) }),
      ...(value && { value: expression(value), optional: true }),
      ...(rest && { rest: rest === 'list' || 'named' }),
      marks: [],
    },
  ]
}

export function type(node: Syntax | undefined): Type {
  if (!node) return { is: 'unknown' }
  switch (node.type) {
    case 'type':
    case 'parenthesized_expression':
      return type(node.children[0])
    case 'identifier':
    case 'attribute':
      return named(node.text)
    case 'none':
      return named('None')
    case 'string': {
      // A name that is defined further down stands between quotes.
      const text = node.first('string_content')?.text ?? ''
      if (/^[\w.]+$/.test(text)) return named(text)
      // Something longer, such as `'list[Order]'`, is parsed as a small program of its own. Its
      // first child is a statement, and the type stands inside that.
      const inner = parse('python', text).children[0]
      return inner ? type(inner.children[0]) : { is: 'unknown' }
    }
    case 'binary_operator':
      return either([type(node.get('left')), type(node.get('right'))])
    case 'union_type':
      return either(node.children.map(type))
    case 'generic_type':
    case 'subscript': {
      // The same `list[int]` may arrive as either of two kinds of node, with name and parts in
      // different places. From here on both are treated alike.
      const generic = node.type === 'generic_type'
      const name = (generic ? node.children[0] : node.get('value'))?.text ?? ''
      const parts = generic ? (node.children[1]?.children ?? []) : node.all('subscript')
      const inner = parts.flatMap((one) => (one.type === 'tuple' ? one.children : [one]))
      // `typing.Optional` and `t.Optional` become `Optional`, so that the checks below need one
      // spelling. Other module paths stay in the name.
      const short = name.replace(/^(?:typing|typing_extensions|t)\./, '')
      if (short === 'Literal') {
        return {
          is: 'either',
          of: inner.map((one): Type => {
            const value = expression(one)
            if (value.is === 'text') return { is: 'exactly', value: value.value }
            if (value.is === 'constant' && value.value !== null) return { is: 'exactly', value: value.value }
            return { is: 'unknown' }
          }),
        }
      }
      if (short === 'Union') return either(inner.map(type))
      if (short === 'Optional') return { is: 'nullable', of: type(inner[0]) }
      return named(short, inner.map(type))
    }
    default: {
      // An annotation may hold a plain value, like the `Depends(user)` in `Annotated[User,
      // Depends(user)]`. It is kept as a value, so that it can still be looked into.
      const value = expression(node)
      // `constr(max_length=80)` is a text with a limit, as `Annotated[str, Field(max_length=80)]` says it.
      const basic =
        node.type === 'call' && /^con(str|int|float|decimal)$/.exec(node.get('function')?.text ?? '')
      const made: Type = { is: 'of-value', value }
      return basic ? named('Annotated', [named(basic[1] === 'decimal' ? 'Decimal' : basic[1]!), made]) : made
    }
  }
}

function either(of: Type[]): Type {
  // `A | B | C` is parsed as `A | B` with `C` added, so the inner one is opened to give a flat
  // list of three.
  const parts = of.flatMap((one) => (one.is === 'either' ? one.of : [one]))
  const isNone = (one: Type) => one.is === 'named' && one.name === 'None'
  const rest = parts.filter((one) => !isNone(one))
  const joined: Type = rest.length === 1 ? rest[0]! : { is: 'either', of: rest }
  // A shorter list means that `None` was among the parts: `str | int | None` becomes nullable with
  // a choice of two, and `str | None` nullable with just `str`.
  return rest.length < parts.length ? { is: 'nullable', of: joined } : joined
}

/**
 * `expression` drops the star of `[*first, last]`, so the `spread` around it is what still tells
 * that several items may stand there.
 */
const itemsIn = (node: Syntax): Expression[] =>
  node.children
    .filter(({ type }) => type !== 'comment')
    .map((one) => (one.type === 'list_splat' ? { is: 'spread', of: expression(one) } : expression(one)))
