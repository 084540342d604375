/** What a header calls "text/XML; charset=utf-8" is text/xml. */
export const mediaTypeOf = (contentType: string): string => contentType.split(';', 1)[0]!.trim().toLowerCase()
