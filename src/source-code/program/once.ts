import type { Tracing } from './natives'

// What frameworks and libraries find while a program is followed is kept until its scan ends, each kind of thing in a
// place of its own.

type Kept = Pick<Tracing, 'found'>

/** A value that is made or found when it is first asked for. */
export function once<Thing, By extends Kept = Kept>(find: (tracer: By) => Thing): (tracer: By) => Thing {
  return (tracer) => {
    const { found } = tracer
    if (!found.has(find)) {
      // What is followed to find it may ask for it, too.
      found.set(find, undefined)
      found.set(find, find(tracer))
    }
    return found.get(find) as Thing
  }
}

/** Something that is noted where the program says it, if it does. */
export class Noted<Thing> {
  in({ found }: Kept): Thing | undefined {
    return found.get(this) as Thing | undefined
  }

  set({ found }: Kept, thing: Thing | undefined): void {
    if (thing === undefined) found.delete(this)
    else found.set(this, thing)
  }
}
