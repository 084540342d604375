import type { Field } from '../../code'
import type { Typed } from '../../program/values'
import { type Of, objectOf, plain, type Thing, unknown } from '../../sign-in/anonymous/things'
import type { Way } from '../../sign-in/anonymous/way'
import { textArgument } from '../../types/basics'

const isOfRequest = ({ name }: { name: string }) => name === 'header' || name === 'cookie'

/**
 * What a framework fills by the tags of its fields, as a handler gets it: `` Authorization string `header:"Authorization"` ``.
 * Undefined for a type without headers and cookies.
 */
export function taggedInput(way: Way, typed: Typed, request: Of<'object'>): Thing | undefined {
  const { meanings } = way.tracer
  const fieldsOf = (of: Typed): readonly Field[] => {
    const meaning = meanings.of(of)
    if (meaning.is === 'defined')
      return [...meaning.code.fields, ...meanings.bases(meaning).flatMap((base) => fieldsOf(base))]
    if (meaning.is !== 'form') return []
    const { type } = meaning
    if (type.is === 'nullable') return fieldsOf({ ...of, type: type.of })
    return type.is === 'object' ? type.fields : []
  }
  const fields = fieldsOf(typed).filter(({ marks }) => marks.some(isOfRequest))
  if (fields.length === 0) return undefined
  return objectOf({}, (name) => {
    const mark = fields.find((one) => one.name === name)?.marks.find(isOfRequest)
    const sent = mark && textArgument(mark)?.split(',')[0]
    if (!sent) return unknown
    if (mark.name === 'cookie') return way.look('cookie', sent)
    return way.call(way.member(request.members.get('Header')!, 'Get'), [plain(sent)])
  })
}
