// What the application asks the model by itself. None of it is a new wish of the user's.

export const afterApply = `The reviewed patches were applied. Check the current document against the requested plan. If the user asked to test a single endpoint, or to run a scenario or a test flow, answer with an action card: "test.single" with one ref, or "scenario.run" with the ordered refs and a goal that describes how values chain between the steps. Never embed scenario definitions in the OpenAPI document. Otherwise propose the next missing step, or summarize completion when nothing of the plan is missing. Do not repeat applied patches.`

export const afterAnswers =
  'All clarification questions have been answered in the conversation. Continue designing the requested API plan using those answers.'

export const onContinue = 'Review the current API plan and continue with the next missing step.'

/** Stands in the conversation as a wish of the user's. */
export const onRegenerate =
  'Regenerate the pending proposal against the current document. Correct the rejected structural issues and preserve my manual edits.'

/** Ends with what the model said that it would do. */
export const afterConfirmation =
  'The user has confirmed the action that waited, and it was done. Go on with what you planned after it:'

/** Begins what the application says in the user's role, so that a model does not take it for the user's word. */
export const ownMark = '[host]'

const all: readonly string[] = [afterApply, afterAnswers, onContinue, onRegenerate]

export const isOwnRequest = (text: string): boolean =>
  all.includes(text) || text.startsWith(afterConfirmation)
