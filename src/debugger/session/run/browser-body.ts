/*
 * Converts the prepared payload into a body for fetch: text passes unchanged, rows become a form,
 * and for other types the first row's file is the whole body.
 */
import { ChosenFormFiles } from '../../../request/chosen-form-files'
import { type FormFieldRow, isFormType } from '../../../request/model/form-rows'
import { styledRows } from '../../../request/model/sending/form-pairs'
import type { Sending } from './sending'

/** The body as fetch takes it. */
export function browserBody({
  context,
  request,
  parsed,
}: Sending): string | URLSearchParams | FormData | File | undefined {
  const { payload } = request
  if (!Array.isArray(payload)) return payload
  const { bodyType } = context.request
  if (!isFormType(bodyType)) return filesOf(payload[0]!)[0]
  const rows = styledRows(payload, bodyType, parsed)
  if (bodyType !== 'multipart/form-data') {
    // URLSearchParams does the escaping itself, so the values have to arrive unescaped.
    return new URLSearchParams(rows.map(({ key, value }) => [key, value]))
  }
  const form = new FormData()
  for (const row of rows) {
    if (!row.file) form.append(row.key, row.value)
    else for (const file of filesOf(row)) form.append(row.key, file)
  }
  return form
}

function filesOf({ id, key, files }: FormFieldRow): readonly File[] {
  const chosen = ChosenFormFiles.get(id) ?? []
  // A row without a list of files counts as expecting one, so having none chosen is 0 against 1
  // and stops the request.
  if (chosen.length !== (files?.length ?? 1)) throw new Error(`Select the file again for ${key}.`)
  return chosen
}
