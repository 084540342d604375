import 'monaco-editor/languages/definitions/javascript/register'
import 'monaco-editor/languages/definitions/sql/register'
import 'monaco-editor/languages/definitions/xml/register'
import { graphqlConfiguration, graphqlTokens } from '../languages/graphql'
import { jsonTokens } from '../languages/json-tokens'
import { type YamlState, yamlTokens } from '../languages/yaml-tokens'
import { javascriptDefaults, languages } from './monaco'

const brackets: languages.CharacterPair[] = [
  ['{', '}'],
  ['[', ']'],
]
/** In words, a pattern or a comment, a bracket may stay open, and a quote is an apostrophe. */
const notIn = ['string', 'comment']
const pairs = [
  { open: '{', close: '}', notIn },
  { open: '[', close: ']', notIn },
  { open: '"', close: '"', notIn },
]

/** A longer line stays without colours, as those of the component's own languages do. */
const maxColouredLine = 20_000

class LineState implements languages.IState {
  constructor(readonly yaml: YamlState = { flow: 0 }) {}
  clone() {
    return this
  }
  equals({ yaml }: LineState) {
    return yaml.block === this.yaml.block && yaml.quote === this.yaml.quote && yaml.flow === this.yaml.flow
  }
}

languages.register({ id: 'json', extensions: ['.json'], aliases: ['JSON'] })
languages.setLanguageConfiguration('json', {
  brackets,
  autoClosingPairs: pairs,
  comments: { lineComment: '//' },
  indentationRules: { increaseIndentPattern: /[{[][^}\]]*$/, decreaseIndentPattern: /^\s*[}\]]/ },
})
const start = new LineState()
languages.setTokensProvider('json', {
  getInitialState: () => start,
  tokenize: (line) => ({
    tokens: line.length > maxColouredLine ? [] : jsonTokens(line),
    endState: start,
  }),
})

const none = languages.IndentAction.None
languages.register({ id: 'yaml', extensions: ['.yaml', '.yml'], aliases: ['YAML'] })
languages.setLanguageConfiguration('yaml', {
  brackets,
  autoClosingPairs: [...pairs, { open: "'", close: "'", notIn }],
  comments: { lineComment: '#' },
  folding: { offSide: true },
  // For Enter amidst a line; smart Enter knows more about its end.
  onEnterRules: [
    { beforeText: /^\s*#/, afterText: /\S/, action: { indentAction: none, appendText: '# ' } },
    {
      beforeText: /^\s*- +[^\s#].*:\s*$/,
      action: { indentAction: languages.IndentAction.Indent, appendText: '  ' },
    },
    { beforeText: /^\s*- +[^\s#].*:\s/, action: { indentAction: none, appendText: '  ' } },
    { beforeText: /:\s*$/, action: { indentAction: languages.IndentAction.Indent } },
  ],
})
languages.setTokensProvider('yaml', {
  getInitialState: () => start,
  tokenize(line, state: LineState) {
    if (line.length > maxColouredLine) return { tokens: [], endState: state }
    const { tokens, after } = yamlTokens(line, state.yaml)
    const next = new LineState(after)
    return { tokens, endState: next.equals(state) ? state : next }
  },
})

languages.register({ id: 'graphql', extensions: ['.graphql', '.graphqls', '.gql'], aliases: ['GraphQL'] })
languages.setLanguageConfiguration('graphql', graphqlConfiguration)
languages.setMonarchTokensProvider('graphql', graphqlTokens)

// Each script is a world of its own: names of one editor must not be offered in another.
const force = 3
javascriptDefaults.setCompilerOptions({
  ...javascriptDefaults.getCompilerOptions(),
  lib: ['es2023'],
  moduleDetection: force,
})
