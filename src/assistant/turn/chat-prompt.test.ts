import { expect, test } from 'vitest'
import { closeTruncatedJson } from '../../ai/model/truncated-json'
import { isRecord, type JsonObject } from '../../base/record'
import { modelCardTypes, normalizeCard } from '../../chat/model/reply/normalize-card'
import { validateDatabaseDesign } from '../../datamodel/core/design/database-design'
import { DatabaseDesignPrompt } from '../../datamodel/core/design/database-design-prompt'
import { i18n } from '../../locales/i18n'
import { normalizeAssertion } from '../../scenario/model/plan/normalize-assertion'
import { normalizeExtract } from '../../scenario/model/plan/normalize-step'
import { parseScenarioPlan } from '../../scenario/model/plan/parse-plan'
import { scenarioPrompt } from '../../scenario/model/plan/plan-prompt'
import { chatSystemPrompt } from './chat-prompt'

/** The JSON in a prompt that begins like this. */
const examplesIn = (prompt: string, start: string): unknown[] =>
  prompt
    .split(start)
    .slice(1)
    .map((rest) => JSON.parse(closeTruncatedJson(start + rest)!.trim()))

// A model does as the examples do. What they show must be let in whole.

// What a patch changes its own card says: a summary is let in from models that write one unasked.
test.each(modelCardTypes.filter((type) => type !== 'summary'))(
  'the assistant is shown a card "%s", and it is one',
  (type) => {
    const [card] = examplesIn(chatSystemPrompt, `{"type":"${type}"`) as [JsonObject]
    expect(card, `No example of a card "${type}" stands in the prompt`).toBeDefined()
    const read = normalizeCard(card)
    expect(read).toMatchObject({ type })
    if (read?.type === 'action') expect(read.actions).toEqual(card.actions)
  },
)

test('the plan, the checks and the extractions that a scenario is shown are kept', () => {
  const t = i18n.t
  const [plan] = examplesIn(scenarioPrompt, '{"name":"Buy')
  expect(parseScenarioPlan(JSON.stringify(plan), t).warnings).toEqual([])
  const assertions = examplesIn(scenarioPrompt, '{"assert":')
  expect(assertions.length).toBeGreaterThan(7)
  for (const assertion of assertions)
    expect(normalizeAssertion(assertion, t)).toMatchObject(assertion as object)
  const extracts = examplesIn(scenarioPrompt, '{"name":').filter((entry) => isRecord(entry) && entry.from)
  expect(extracts.map(normalizeExtract)).toEqual(extracts)
})

test('the design that a model is shown is sound', () => {
  const [design] = examplesIn(DatabaseDesignPrompt, '{"version":1')
  expect(validateDatabaseDesign(JSON.stringify(design))).toMatchObject(design as object)
})
