// @vitest-environment jsdom
import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { Markdown } from './markdown'

// The text has about 213,000 characters, so it makes three pieces. The first ends before paragraph
// 1000, and after two clicks the button is gone, which ends the loop.
test('a text of megabytes is shown piece by piece, and whole in the end', async () => {
  const paragraphs = Array.from({ length: 2000 }, (_, at) => `${at} ${'word '.repeat(20)}`)
  const { container } = render(<Markdown text={paragraphs.join('\n\n')} />)
  const shown = () =>
    Array.from(container.querySelectorAll('p'), (each) => Number.parseInt(each.textContent, 10))
  expect(shown().length).toBeLessThan(1000)
  while (screen.queryByRole('button')) await userEvent.click(screen.getByRole('button'))
  // Each paragraph begins with its number, so one that a cut had lost, doubled or split would show
  // here.
  expect(shown()).toEqual(paragraphs.map((_, at) => at))
})

test('a picture is loaded once its reader asks for it, and tells nobody anything before', async () => {
  // The "&" is escaped in the HTML and in the button's attribute; the address that is loaded must
  // have it back as it was.
  const address = 'https://attacker.test/a.png?q=what&the=text+said'
  const text = `![The <b>plan</b>](${address}) [![Build](https://a.test/b.svg)](https://a.test)`
  const { container } = render(<Markdown text={text} />)
  expect(container.querySelectorAll('img')).toHaveLength(0)
  await userEvent.click(screen.getByRole('button', { name: /plan/ }))
  expect(Array.from(container.querySelectorAll('img'), ({ src }) => src)).toEqual([address])
  // The picture within the link was not asked for, so it still has its button.
  expect(screen.getAllByRole('button')).toHaveLength(1)
})
