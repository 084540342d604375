import { fillBraces } from '../base/names-in-braces'
import { isRecord } from '../base/record'
import aiChat from '../locales/en/aiChat.json'
import auth from '../locales/en/auth.json'
import debug from '../locales/en/debug.json'
import scenario from '../locales/en/scenario.json'
import type { Translate } from '../request/model/translate'

const tables: unknown = { aiChat, auth, debug, scenario }

/** The texts that a request or a scenario may need, for those who send one without a page. */
export const englishText: Translate = (key, values = {}) => {
  const text = key.split('.').reduce((table, name) => (isRecord(table) ? table[name] : undefined), tables)
  return fillBraces(String(text ?? key), (name) => String(values[name] ?? ''))
}
