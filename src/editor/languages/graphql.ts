/*
 * Gives Monaco what it needs to edit and colour GraphQL: comment and bracket behaviour in one
 * object, a Monarch tokenizer in the other. The tokenizer starts in `root`, enters `string` at a
 * quote and returns at the closing one.
 */
import type { languages } from '../monaco/monaco'

export const graphqlConfiguration: languages.LanguageConfiguration = {
  comments: { lineComment: '#' },
  brackets: [
    ['{', '}'],
    ['[', ']'],
    ['(', ')'],
  ],
  autoClosingPairs: [
    { open: '{', close: '}' },
    { open: '[', close: ']' },
    { open: '(', close: ')' },
    { open: '"', close: '"', notIn: ['string'] },
  ],
}

/**
 * Within a state the first matching rule wins, so order matters. A quote left open on its line
 * must match before the plain quote rule, or `string` would run on into the next lines. `0x1F` and
 * `1.5` need their rules ahead of `\d+`, which would take just the first digit.
 */
export const graphqlTokens: languages.IMonarchLanguage = {
  tokenPostfix: '.gql',
  keywords: [
    ...[
      'query',
      'mutation',
      'subscription',
      'fragment',
      'schema',
      'scalar',
      'type',
      'interface',
      'union',
      'enum',
    ],
    ...['input', 'extend', 'directive', 'implements', 'repeatable', 'on', 'null', 'true', 'false'],
  ],
  brackets: [
    { open: '{', close: '}', token: 'delimiter.curly' },
    { open: '[', close: ']', token: 'delimiter.square' },
    { open: '(', close: ')', token: 'delimiter.parenthesis' },
  ],
  tokenizer: {
    root: [
      [/\s+/, 'white'],
      [/#.*$/, 'comment'],
      [/"""(?:[^"]|"(?!""))*"""/, 'string'],
      [/"(?:[^"\\]|\\.)*$/, 'string.invalid'],
      [/"/, 'string.quote', '@string'],
      [/\$[A-Za-z_]\w*/, 'variable'],
      [/@[A-Za-z_]\w*/, 'keyword.directive'],
      [/\.\.\./, 'operator'],
      [/[A-Z]\w*/, 'type.identifier'],
      [/[a-z_]\w*/, { cases: { '@keywords': 'keyword', '@default': 'identifier' } }],
      [/[{}[\]()]/, '@brackets'],
      [/[,:;]/, 'delimiter'],
      [/[|&=!]/, 'operator'],
      [/\d+\.\d+(?:[eE][-+]?\d+)?/, 'number.float'],
      [/0[xX][\da-fA-F]+/, 'number.hex'],
      [/\d+/, 'number'],
    ],
    string: [
      [/[^\\"]+/, 'string'],
      [/\\./, 'string.escape'],
      [/"/, 'string.quote', '@pop'],
    ],
  },
}
