const filled = /\bnew (\w+)(?:\(\))?\s*\{([^{}]*)\}/g
const emptied = /(?<=^|,)\s*(\w+)\s*=\s*(?:null|\w+(?:\.\w+)*\?\.[\w.?]+)\s*(?=,|$)/g

/**
 * `new CarDto { Owner = car.Owner?.Name }`: what a program leaves empty there may be null, whatever its type says. Each is
 * told with its class: `CarDto.Owner`.
 */
export function* emptiedIn(source: string): Generator<string> {
  if (!source.includes('?.') && !source.includes('= null')) return
  for (const [, type, members = ''] of source.matchAll(filled))
    for (const [, name] of members.matchAll(emptied)) yield `${type}.${name}`
}
