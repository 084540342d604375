/*
 * Gives fixed schemas for Java methods whose name alone tells what they return. `given` puts
 * `any.` before each name, so that `isPresent equalsIgnoreCase` becomes `any.isPresent
 * any.equalsIgnoreCase`, while the calls on `System` are written out in full.
 */
import { gives } from '../program/builtins'
import type { Knowledge } from '../program/natives'
import { boolean, each, format, integer, number, string } from '../types/basics'

// What methods of the language's own types give, whatever type of a package they are called on: `found.getLevel().toString()`.

const given = (names: string, schema: typeof string) =>
  each(
    names
      .split(' ')
      .map((name) => `any.${name}`)
      .join(' '),
    gives(schema),
  )

/**
 * The Java library spreads this table before its others, so an entry with the same key in a later
 * one takes the place of the one here.
 */
export const javaValues: Knowledge['calls'] = {
  ...given(
    'toString toPlainString toExternalForm getSimpleName getCanonicalName getOriginalFilename substring trim',
    string,
  ),
  ...given(
    'getTime toEpochMilli toEpochSecond toMillis toSeconds longValue intValue hashCode getSize',
    integer,
  ),
  ...given('totalMemory freeMemory maxMemory availableProcessors getTotalSpace getUsableSpace', integer),
  ...given('doubleValue floatValue', number),
  ...given('isPresent equalsIgnoreCase', boolean),
  ...given('toInstant toLocalDateTime atZone atOffset', format('date-time')),
  ...given('toLocalDate', format('date')),
  ...each('System.currentTimeMillis System.nanoTime', gives(integer)),
}
