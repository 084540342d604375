import { isJsonLines, isJsonType, mediaTypeOf } from '../../base/media-type'
import type { FormFieldRow } from './form-rows'

/** A file that is a whole body. */
export interface BodyFile {
  /** Under which a browser tab keeps what was chosen. */
  id: string
  name: string
  /** Empty in a browser tab. */
  path: string
}

interface Body {
  body: string
  bodyType: string
  otherBodies?: Record<string, string> | undefined
}

interface BodyFiles {
  bodyType: string
  bodyFiles?: Record<string, BodyFile> | undefined
}

/**
 * The body in another format, as it was left there, or with the example of that format. What was typed in the present one
 * waits.
 */
export function withBodyType(
  { body, bodyType, otherBodies }: Body,
  next: string,
  exampleOf: (type: string) => string,
): Body {
  // Only a look leaves nothing behind.
  const isTyped = bodyType !== '' && body !== exampleOf(bodyType)
  const { [next]: known, ...others } = { ...otherBodies, ...(isTyped && { [bodyType]: body }) }
  return {
    body: known ?? exampleOf(next),
    bodyType: next,
    otherBodies: Object.keys(others).length > 0 ? others : undefined,
  }
}

/** The file that goes out in place of a text. */
export const bodyFileOf = ({ bodyType, bodyFiles }: BodyFiles): BodyFile | undefined => bodyFiles?.[bodyType]

export function withBodyFile(
  { bodyType, bodyFiles }: BodyFiles,
  file: BodyFile | undefined,
  type = bodyType,
): Pick<BodyFiles, 'bodyFiles'> {
  const { [type]: _, ...others } = bodyFiles ?? {}
  const next = file ? { ...others, [type]: file } : others
  return { bodyFiles: Object.keys(next).length > 0 ? next : undefined }
}

/** It travels like the file of a form. */
export const rowOfFile = ({ id, name, path }: BodyFile): FormFieldRow => ({
  id,
  key: '',
  value: path,
  enabled: true,
  file: true,
  files: [{ name, path }],
})

/** Whether nobody types such a body. */
export const isFileType = (type: string): boolean =>
  /^(?:image\/(?!svg)|audio\/|video\/|font\/|application\/(?:octet-stream|pdf|zip|gzip|wasm|java-archive|msword|x-(?:tar|gzip|bzip2?|7z-compressed|protobuf)|protobuf|vnd\.(?:ms-|openxmlformats|oasis)))/.test(
    mediaTypeOf(type),
  )

/** The language of the code editor for a body. */
export function bodyMode(type: string): 'json' | 'ndjson' | 'xml' | 'yaml' | 'text' {
  if (isJsonType(type)) return 'json'
  if (isJsonLines(type)) return 'ndjson'
  const [, kind] = /[/+](xml|yaml)$/.exec(mediaTypeOf(type).replace('/x-', '/')) ?? []
  return (kind as 'xml' | 'yaml' | undefined) ?? 'text'
}
