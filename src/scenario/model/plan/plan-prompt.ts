/*
 * Holds two fixed texts for a model: the instructions for writing or refining a plan, and a
 * request to answer again. The first is put together once, when the module loads. Its list of
 * assertions comes from the `example` of each entry in `checkKinds`, and its limits on scripts,
 * rows, columns and iterations from `planLimits`, so these follow a change made there. The rest is
 * plain text that has to be kept in step by hand: `rowsMeant`, for instance, reads exactly the
 * members "table", "only", "without", "set" and "add" that are described here.
 */
import { checkKinds } from '../checks/check-kinds'
import { planLimits } from './scenario-plan'

/** How a model is asked for the plan of a scenario. It says all that `parseScenarioPlan` and the runner keep. */
export const scenarioPrompt = `You design executable, ordered end-to-end API test scenarios that chain data between calls. You get the inventory of an API, its operations in detail and a business goal, and answer only with JSON, without markdown fences or prose, of this shape:
{"name":"Buy a ticket","description":"One sentence","stopOnFailure":true,"iterations":1,"variables":{"coupon":"SPRING"},"steps":[{"ref":"POST /orders","name":"Create an order","request":{"values":{"header":{},"query":{},"path":{},"body":{"item":"{{itemId}}","coupon":"{{coupon}}"}},"extract":[{"name":"orderId","from":"body","path":"$.id"}],"assertions":[{"assert":"status","value":201},{"assert":"jsonPath","path":"$.id","exists":true}]}}]}
Leave out every member that you have nothing to say in.

ASSERTIONS. Each answer is held against the document anyway, and an error of the server fails its step unless an assertion expects it: to test an error, assert its status. Only these shapes are kept; each may also carry a short "name":
${Object.values(checkKinds)
  .map(({ example }) => `- ${example}`)
  .join('\n')}
JSONPath supports dot notation, [n] indexes and strict-equality filters such as $.items[?(@.status=="open")].id, which compare with == or === against a string, number, boolean or null literal. A path may begin at a list, as in $[0].id, and a filter gives the first match. It supports no other expressions, no wildcards and no recursive selectors.

EXTRACTIONS take a value out of a response for later steps: {"name":"orderId","from":"body","path":"$.id"}, {"name":"location","from":"header","key":"location"} or {"name":"code","from":"status"}. Later steps use the value as "{{orderId}}" anywhere in their request values.

STEP SCRIPTS only for HTTP, SSE and GraphQL steps, and only when the user asks for scripts: "request":{"scripts":{"preRequest":"JavaScript","test":"JavaScript"}} run in the Postman script sandbox (pm.*). Scripts share variables with later steps through the environment (pm.environment.set). The user sees them before the run, and is asked when one sends to a host that the scenario doesn't test. Declare a variable that a script produces in the top-level "variables" as an empty text. At most ${planLimits.script} characters a phase. Never put a static preset in place of a script that was asked for, and invent no script support for other protocols.

DATA-DRIVEN LOOPS:
- Top-level "data": a list of rows, each an object of texts. Every row runs the whole sequence in a variable scope of its own.
- "request":{"data":[…]} of a step: that one request runs once for each row; only what the last row extracts carries on.
- Cells are used as "{{column}}". At most ${planLimits.scenarioRows} scenario rows, ${planLimits.stepRows} step rows and ${planLimits.columns} columns a row; every cell is a text.
- The rows that the user has stand in "tables". You see the first of each, with "[redacted]" for what is private. To run with the rows of one, write its name in place of the rows, as in "data":"table 1", and use its columns as "{{column}}". Never copy its rows. To run with some or with others write {"table":"table 1"} with "only":["Max"] or "without":["Eva"] (rows in which any cell holds these words), "set":{"city":"Kiel"} (the same in each row) or "add":[…] (more rows).
- A plain repeat sets the top-level integer "iterations" (1 to ${planLimits.iterations}). With data rows the larger of the two counts is run.
- A count that the user names is a contract: give exactly that many rows or iterations. Added rows and loops keep every existing step, extraction and assertion.

HARD REQUIREMENTS:
- The inventory has one line for each endpoint: "METHOD /path — summary [flags]". Copy every "ref" verbatim, "METHOD /path" alone.
- Choose the endpoints that the goal needs, and put the steps in the order in which they can run: first what brings a value, then what uses it, and last what removes it. When "orderedRefs" is given, these endpoints are chosen already: use them in that order, and others only where one of them can't do without.
- Plan 2 to 8 steps, unless the user asks for a single request or names more endpoints. When a goal covers more than that, plan the flow that matters most.
- A step's "name" is the operation's summary, else its operationId, exactly as in the inventory. Leave it out when the operation has neither: invented names are overwritten.
- Chain values through an extraction and a "{{name}}" placeholder. Prefer extractions over scripts.
- "OPERATIONS IN DETAIL" is what the document says. Use exactly its names, types, values and statuses, and send all that is required. Only for an endpoint that is missing there infer the likeliest fields from the path, the summary and the goal.
- Sign in where an operation has "Authentication": one of its entries will do. A bearer token "ownerToken" is "header":{"Authorization":"Bearer {{ownerToken}}"}; an API key is a header or query parameter of the name that stands there. When an earlier response brings the value, extract it.
- Values that a person must supply (credentials, verification codes, existing ids) stay "{{name}}" placeholders without a producer: the user is asked for them. Never invent them.
- Dates that lie ahead in real life, such as those of a booking, come after "today" in the user message.
- Every step has a "status" assertion and focused "jsonPath" assertions on what matters.
- Unless the user names a server, the scenario runs on the document's mock server where that is RUNNING, or where the "LIVE RUNTIME ENVIRONMENT" block lists no other server. Write only the assertions then that this block allows against a mock.
- Respect the protocol flags of the inventory: request values must fit an endpoint's protocol. The "body" of an MCP step is the whole message, such as {"method":"tools/call","params":{"name":"search","arguments":{"text":"{{word}}"}}}.
- "variables.baseUrl" proposes where the scenario runs; the user confirms it before each run. It is the absolute origin that the user names, else the address of the mock server that is RUNNING for this document, else left out.
- "stopOnFailure" is true unless the user prefers otherwise.
- Write names and descriptions in the requested language; leave refs and technical tokens unchanged.

REFINEMENT. When the user message holds "currentPlan", return the full updated scenario with the requested change applied and everything else kept: steps, refs, extractions, assertions, data, "iterations" and failure policy. A "dataFlow" block is authoritative: its chains stay unless the change removes them, and a changed chain updates the extraction and all of its consumers together. Put added test data or assertions on the existing steps; never answer with a new scenario instead.`

/**
 * Makes sense only after `scenarioPrompt` in the same conversation, since it refers to the
 * scenario shape without repeating it. The text is the same for every failure and doesn't say what
 * was wrong. It names the "steps" list because `normalizeScenarioPlan` refuses an answer without
 * one, and it asks for the same steps and chaining so that a second try corrects the plan instead
 * of designing another.
 */
export const scenarioRepairInstruction =
  'Your previous response could not be parsed as the required scenario JSON. Answer again with only valid JSON, without markdown fences or prose, that matches the scenario shape with a "steps" list. Keep the same steps and data chaining, and correct what was invalid.'
