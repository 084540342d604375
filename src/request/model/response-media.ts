/** The type of a body that is a picture or a PDF document: its text would say nothing. */
export const viewedMediaType = (contentType = ''): string | undefined =>
  /^\s*(image\/[\w.+-]+|application\/pdf)(?=\s*(?:;|$))/i.exec(contentType)?.[1]?.toLowerCase()

/** Whether a picture is written as text, as SVG is. */
export const isWrittenMedia = (mediaType: string): boolean => mediaType.endsWith('+xml')
