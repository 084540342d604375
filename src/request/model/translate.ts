/** `t` of the translation library: what runs without a page is handed it. */
export type Translate = (key: string, values?: Record<string, unknown>) => string
