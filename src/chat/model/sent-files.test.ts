import { expect, test } from 'vitest'
import { partsOf, type SentFile, withFiles } from './sent-files'

test('a message names each file before its text, and knows what was typed', () => {
  const files: SentFile[] = [
    { kind: 'image', name: 'a.png', width: 10, height: 20, text: 'Seen' },
    { kind: 'image', name: 'b.png', text: '' },
    { kind: 'text', name: 'c.md', text: '[File: d.md]\n\n[File: c.md]\nRead\n\n' },
  ]
  const message = withFiles(' Look: ', files)
  expect(message.content).toBe(
    'Look:\n\n[Image: a.png · 10x20]\nSeen\n\n[Image: b.png]\n\n[File: c.md]\n[File: d.md]\n\n[File: c.md]\nRead\n\n',
  )
  expect(partsOf(message)).toEqual({ typed: 'Look:', files })
  expect(partsOf(withFiles('', files.slice(1, 2)))).toEqual({ typed: '', files: files.slice(1, 2) })
  expect(partsOf({ content: '[File: typed.txt]' })).toEqual({ typed: '[File: typed.txt]', files: [] })
})
