/*
 * Checks that every listed line break, "\r\n" counting as one, starts a new comment line or
 * becomes a space.
 */
import { expect, test } from 'vitest'
import { onOneLine, sqlComment } from './sql-comment'

test.each(['\n', '\r', '\r\n', '\v', '\f', '\u0085', '\u2028', '\u2029'])(
  'no line of a comment runs as SQL after %j in a name',
  (breaks) => {
    const name = `pets${breaks}DROP TABLE owners;`
    expect(sqlComment(name)).toBe('-- pets\n-- DROP TABLE owners;')
    expect(onOneLine(name)).toBe('pets DROP TABLE owners;')
  },
)
