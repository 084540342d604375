/** The wanted name, with a number behind it when it is taken. */
export function uniqueName(wanted: string, isTaken: (name: string) => boolean, sign = '_'): string {
  let name = wanted
  for (let count = 2; isTaken(name); count++) name = wanted + sign + count
  return name
}
