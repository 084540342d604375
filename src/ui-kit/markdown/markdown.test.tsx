// @vitest-environment jsdom
import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { Markdown } from './markdown'

test('a text of megabytes is shown piece by piece, and whole in the end', async () => {
  const paragraphs = Array.from({ length: 2000 }, (_, at) => `${at} ${'word '.repeat(20)}`)
  const { container } = render(<Markdown text={paragraphs.join('\n\n')} />)
  const shown = () =>
    Array.from(container.querySelectorAll('p'), (each) => Number.parseInt(each.textContent, 10))
  expect(shown().length).toBeLessThan(1000)
  while (screen.queryByRole('button')) await userEvent.click(screen.getByRole('button'))
  expect(shown()).toEqual(paragraphs.map((_, at) => at))
})
