/**
 * The name of a pressed key in small letters. One that writes no plain sign gives its command by its place, as in every
 * program: what is Ctrl+S elsewhere is Ctrl+Ы on a Russian keyboard, and with ⌥ a Mac writes ƒ for F.
 */
export function pressedKey({ key = '', code = '' }: { key?: string; code?: string }): string {
  const isPlain = /\p{ASCII}/u.test(key) && key !== 'Dead'
  const place = code === 'Comma' ? ',' : /^(?:Key|Digit)(.)$/.exec(code)?.[1]
  return (isPlain ? key : (place ?? key)).toLowerCase()
}
