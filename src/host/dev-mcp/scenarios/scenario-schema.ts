/*
 * Builds the JSON Schema by which agents learn how to write a scenario and by which their
 * scenarios are checked. Small helpers make the pieces, which are put together from the inside
 * out: values, extractions and assertions, then the request, then the whole. Assertions come from
 * checkKinds and limits from planLimits, so a change there shows here too. What an entry needs by
 * its kind is not in the schema but in neededBy, which takes the first member of each assertion
 * kind: their order in checkKinds matters.
 */
import type { JsonObject } from '../../../base/record'
import { checkKinds } from '../../../scenario/model/checks/check-kinds'
import { planLimits } from '../../../scenario/model/plan/scenario-plan'
import { bodyParameter } from '../tool'

const text = (description: string): JsonObject => ({ type: 'string', description })
/**
 * Leaves the members open, since their names come from the document's own parameters.
 */
const named = (description: string): JsonObject => ({ type: 'object', description })
/**
 * Closed to other members, so a misspelt one such as "asserts" is reported and not ignored.
 * Members are optional unless listed as required.
 */
const record = (properties: JsonObject, required: string[], description?: string): JsonObject => ({
  type: 'object',
  ...(description && { description }),
  properties,
  required,
  additionalProperties: false,
})
/**
 * Sets only an upper limit; an empty list is allowed unless the caller adds minItems, as the steps
 * do.
 */
const list = (items: JsonObject, most: number, description: string): JsonObject => ({
  type: 'array',
  items,
  maxItems: most,
  description,
})
/**
 * Cells are texts: a row writes {"count": "2"}, not {"count": 2}.
 */
const rows = (most: number, description: string) =>
  list({ type: 'object', additionalProperties: { type: 'string' } }, most, description)

const values = record(
  {
    path: named('Path parameters by name.'),
    query: named('Query parameters by name.'),
    header: named('Headers by name.'),
    cookie: named('Cookies by name.'),
    body: bodyParameter,
    contentType: text('Of the body, in place of the documented one.'),
  },
  [],
  'What the request carries. Any text in it may hold {{name}}: a variable, or what an earlier step has extracted.',
)

/**
 * Neither path nor key is required here, because which one is needed depends on "from"; neededBy
 * holds that rule.
 */
const extraction = record(
  {
    name: text('Later steps write {{name}}.'),
    from: { enum: ['body', 'header', 'status'] },
    path: text('For "body": as in an assertion, such as "$.items[0].id".'),
    key: text('For "header": its name.'),
  },
  ['name', 'from'],
)

/**
 * One flat object for all kinds rather than a schema for each, so only "assert" is required. The
 * function operands is declared further down, which works because function declarations are
 * hoisted.
 */
const assertion = record(
  { assert: { enum: Object.keys(checkKinds) }, name: text('What the report calls it.'), ...operands() },
  ['assert'],
)

/** Several kinds may have a member of one name, which says what it is for each. */
function operands(): Record<string, JsonObject> {
  const all: Record<string, JsonObject> = {}
  for (const [kind, { members }] of Object.entries(checkKinds)) {
    for (const [name, schema] of Object.entries<JsonObject>(members)) {
      // Joins what each kind says of the member. If kinds "a" and "b" both had "value", it would
      // read: For "a": … For "b": … The filter drops the undefined that stands there before the
      // first kind.
      const said = [all[name]?.description, `For "${kind}": ${schema.description}`].filter(Boolean)
      // Only the descriptions add up. The other keywords are those of the kind that comes last, so
      // kinds that share a member's name need schemas that agree.
      all[name] = { ...schema, description: said.join(' ') }
    }
  }
  return all
}

/** The member that an entry can't do without, by its kind. */
export const neededBy: Record<'assert' | 'from', Record<string, string | undefined>> = {
  assert: Object.fromEntries(
    Object.entries(checkKinds).map(([kind, { members }]) => [kind, Object.keys(members)[0]]),
  ),
  from: { body: 'path', header: 'key' },
}

/**
 * Nothing in it is required, and a step can do without the request itself: {"ref": "GET /pets"} is
 * a whole step. The limits of its lists are for one step, apart from those of the scenario below.
 */
const request = record(
  {
    values,
    extract: list(extraction, planLimits.extracts, 'Values of the answer that later steps need.'),
    assertions: list(
      assertion,
      planLimits.assertions,
      'What must hold for the answer, beside what the document says. An error of the server fails the step unless an assertion expects it.',
    ),
    data: rows(planLimits.stepRows, 'Sends this request once for each row, whose cells are {{column}}.'),
    serverUrl: text('Another server for this step alone.'),
    scripts: record(
      { preRequest: text('Runs before it.'), test: text('Runs after it.') },
      [],
      'JavaScript with the "pm" interface, for HTTP, SSE and GraphQL. It may send only to hosts that the scenario tests.',
    ),
  },
  [],
)

/** All that the runner takes: an agent knows nothing else of scenarios. */
export const scenarioSchema: JsonObject = record(
  {
    name: text('What it proves, such as "A customer can order".'),
    description: text('One sentence.'),
    variables: { type: 'object', description: 'Texts by name, for {{name}}.' },
    steps: {
      ...list(
        record(
          {
            ref: text('The operation, as "METHOD /path" with the path as documented.'),
            name: text("Not needed: the operation's summary."),
            skip: { type: 'boolean', description: 'Leaves the step out.' },
            request,
          },
          ['ref'],
        ),
        planLimits.steps,
        'Run in this order.',
      ),
      minItems: 1,
    },
    stopOnFailure: { type: 'boolean', description: 'Whether a failed step ends the run; true without it.' },
    iterations: {
      type: 'integer',
      minimum: 1,
      maximum: planLimits.iterations,
      description: 'Runs of all steps.',
    },
    data: rows(planLimits.scenarioRows, 'Runs all steps once for each row, whose cells are {{column}}.'),
  },
  ['steps'],
  'Requests in order, which hand values on to each other.',
)
