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

const maps = /\bCreateMap<(\w+),\s*(\w+)>\(\)([^;]*);/g
const mapped =
  /\.ForMember\(\s*(\w+)\s*=>\s*\1\.(\w+),\s*(\w+)\s*=>\s*\3\.MapFrom\(\s*(\w+)\s*=>\s*\4\.([\w.]+)\)/g

/** `CreateMap<Car, CarDto>().ForMember(to => to.Owner, o => o.MapFrom(car => car.Owner.Name))`: `CarDto.Owner` is `Car.Owner.Name`. */
export function* mappedIn(source: string): Generator<[string, string]> {
  if (!source.includes('MapFrom(')) return
  for (const [, from, to, members = ''] of source.matchAll(maps))
    for (const [, , name, , , path] of members.matchAll(mapped)) yield [`${to}.${name}`, `${from}.${path}`]
}
