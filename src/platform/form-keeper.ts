/** Where forms are kept that count only later, in case the application ends before. */
export interface FormKeeper {
  read(name: string): Promise<unknown>
  /** Without a value it goes. */
  keep(name: string, value: unknown): void
}

/** Nothing is kept before somebody has a place for it. */
export const formKeeper: FormKeeper = { read: async () => undefined, keep() {} }

export const keepFormsWith = (keeper: FormKeeper) => void Object.assign(formKeeper, keeper)
