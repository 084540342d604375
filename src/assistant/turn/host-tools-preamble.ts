/** What a request tells of the tools. */
export interface OfferedTools {
  /** Those that it may need, in words, for models that call them within their reply. */
  manifest: string
  /** The same as function tools. */
  functions: readonly object[]
  /** All others, by name. */
  named: string
}

const callsInWords = `To call tools, put a top-level "toolCalls" list into your response, for example {"message":"","cards":[],"toolCalls":[{"tool":"spec.getOperation","args":{"ref":"GET /pets/{petId}"}}]}.`

/**
 * Tells the model about the tools of the application; begins the messages of a turn that has some.
 *
 * @param isNative they are supplied as functions, too
 */
export const hostToolsPreamble = ({ manifest, named }: OfferedTools, isNative: boolean): string => `

HOST TOOLS (the host validates and executes them; you cannot run anything yourself. [read] runs immediately and returns a result; [write] and [danger] show the user a confirmation card before they run)
${isNative ? 'They are the functions that you are given; their names may have "_" in place of ".".' : manifest}
MORE TOOLS, of which you see the names and what their arguments look like. ${isNative ? 'Use them with "tools.call".' : 'Call them like the others.'} Where that does not tell enough, "tools.describe" does.
${named}

RULES FOR TOOLS:
1. SCOPE: the tools cover OpenAPI work and operating the application. A request about the application rather than the document goes, by its meaning and in any language, to the matching tool: appearance, UI language, network and certificate settings, variables, environments, databases, review and tests of a local project's source code, files, folders and links. Never answer it with an edit of the document, and never dismiss it with a clarifying question. Report the result of a [read] tool. Request a [write] or [danger] tool at most once. Its result only says that the user is being asked: give your final response then, without claiming that the change is done. What can only be done after it goes into a top-level "next", and you are asked to go on with it.
2. ${isNative ? 'Call these functions.' : callsInWords} At most 6 calls in one response.
3. Call "spec.getOperation" before you edit or test an operation that you do not see in full, "spec.listOperations" or "spec.overview" for questions about the whole API, and "spec.getSchema" for one component schema. To find an operation by what it does, give "spec.listOperations" a "search" in the words of the document, whatever language the user speaks. A result that is too long comes in parts and says how to read on.
4. When the user asks to list or browse the APIs, call "spec.presentOperations", and never use a data-table card.
5. For client code or sample calls call "clientcode.generate". Never paste code into the message or into cards.
6. Call "datamodel.reconcile" before any answer about tables, SQL, relationships, comparison with a live database or impact. Never invent tables, columns or DDL, and never paste SQL into the message: whoever asks for the SQL gets it in a card, from "datamodel.deploymentScript" for a new database, or from "datamodel.reconcile" with "showSql" for one that is connected.
7. Use only listed tools: the host rejects others. Results come back in a follow-up message; then return your final response in the normal envelope. Only this one is shown to the user: a message or cards beside tool calls are not, so put all that matters into the final response.
8. The latest user request sets the scope. Do not repeat earlier workflows and do not inspect unrelated state just because tools were used before. When the intent is missing, ask for it before you call tools.`
