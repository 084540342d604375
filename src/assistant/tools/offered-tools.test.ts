/*
 * Checks which tools a request describes in full and which it only names, running against the real
 * catalog. The cases cover the choice by words of the question and by what was used before, the
 * room that the descriptions take, and the way from a named tool to its use.
 */
import { expect, test } from 'vitest'
import { descriptionsOf, meantCall, offerTools } from './offered-tools'
import { assistantToolCatalog } from './tool-catalog'

const offer = (question: string, before = '') => offerTools(question, before, 6)
const described = (question: string, before?: string) =>
  offer(question, before).functions.map((tool) => (tool as { function: { name: string } }).function.name)
/**
 * Expected whatever the question is; the six of offer come on top, so at most 14 are described.
 */
const always = [
  ...['spec.overview', 'spec.listOperations', 'spec.presentOperations', 'spec.getOperation'],
  ...['spec.getSchema', 'result.more', 'tools.describe', 'tools.call'],
]

test.each([
  ['Add a way to cancel an order', []],
  ['Switch to dark mode', ['theme.set']],
  ['Set the variable tenant to south', ['env.listVariables', 'env.setVariable']],
])('%j has what it may need in full', (question, more) => {
  const names = described(question)
  expect(names).toEqual(expect.arrayContaining([...always, ...more]))
  expect(names.length).toBeLessThanOrEqual(always.length + 6)
  // Every tool is there, in one way or the other.
  const { named } = offer(question)
  // The space after the id keeps a longer id that starts alike from counting as this one.
  for (const { id } of assistantToolCatalog)
    expect([names.includes(id), named.includes(`- ${id} `)]).toContain(true)
})

test('what was used just before is there in full', () => {
  // The id in the text before counts as an endless match, so the German question needs no word in
  // common with the tool.
  expect(described('Und wieder hell', '[applied] theme.set: Switch to dark mode')).toContain('theme.set')
})

test('what a question has of the tools takes little room', () => {
  const { functions, named } = offer('Add a way to cancel an order')
  expect(JSON.stringify(functions).length + named.length).toBeLessThan(7000)
})

test('a tool that was only named can be asked about and used', () => {
  // The unknown "rm" is dropped without an error.
  expect(descriptionsOf({ tools: ['theme.set', 'rm'] })).toMatch(/^- theme\.set .*Arguments: \{"theme"/)
  expect(descriptionsOf({})).toBe('There are no tools of these names.')
  expect(meantCall({ tool: 'tools.call', args: { tool: 'theme.set', args: { theme: 'dark' } } })).toEqual({
    tool: 'theme.set',
    args: { theme: 'dark' },
  })
})
