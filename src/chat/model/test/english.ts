import { fillBraces } from '../../../base/names-in-braces'
import aiChat from '../../../locales/en/aiChat.json'
import aiModel from '../../../locales/en/aiModel.json'
import apiNavigator from '../../../locales/en/apiNavigator.json'
import ci from '../../../locales/en/ci.json'
import responseError from '../../../locales/en/responseError.json'
import spec from '../../../locales/en/spec.json'
import type { Translate } from '../../../request/model/translate'

/** What a person reads in English. */
export const english: Translate = (key, values = {}) => {
  const find = (path: string) =>
    path.split('.').reduce<unknown>((table, name) => (table as Record<string, unknown>)[name], {
      aiChat,
      aiModel,
      apiNavigator,
      ci,
      responseError,
      spec,
    })
  const text = find(key) ?? find(`${key}_${values.count === 1 ? 'one' : 'other'}`)
  return fillBraces(String(text), (name) => String(values[name]))
}
