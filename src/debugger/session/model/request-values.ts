/** The values of a request by location and name: texts as typed, or what the document gives as an example. */
export type RequestValues = Partial<Record<'path' | 'query' | 'header' | 'cookie', Record<string, unknown>>>
