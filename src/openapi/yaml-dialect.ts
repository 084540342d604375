import { CORE_SCHEMA, Type } from 'js-yaml'

/**
 * The YAML of documents is what JSON can hold, so a date stays a text and "yes" a word. Merge keys are in wide use all
 * the same. The editor reads the same dialect with a reader of its own, which knows the place of each mistake.
 */
export const yamlDialect = CORE_SCHEMA.extend({
  implicit: [
    new Type('tag:yaml.org,2002:merge', { kind: 'scalar', resolve: (key) => key === '<<' }),
    // YAML has given up binary numbers; the library has not.
    new Type('tag:yaml.org,2002:int', {
      kind: 'scalar',
      resolve: (text) => /^(?:0o[0-7]+|0x[\da-f]+|[-+]?\d+)$/i.test(text),
      construct: Number,
    }),
  ],
})
