const named = /([\w.-]{1,60})["'\\]*\s*[:=]\s*["'\\]*(?:[a-z]+ )?$|<([\w.-]{1,60})[^<>]*>$/i

/** What stands right before a value and names it: `"password": "`, `token=`, `<pin>` */
export function nameBefore(text: string, at: number): string | undefined {
  const [, name, element] = named.exec(text.slice(Math.max(0, at - 200), at)) ?? []
  return name ?? element
}
