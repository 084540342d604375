const type = '(?:bool(?:ean)?|int(?:eger)?|long|number|string)'

const forms = [
  // order.M3SORCode
  /(?<=\.)[a-z]\w{10,80}/gi,
  // string M3SORCode { get; set; }
  new RegExp(`(?<=\\b${type}\\?? )[a-z]\\w{10,80}(?=;| ?[={])`, 'gi'),
  // M3SORCode?: string
  new RegExp(`\\b[a-z]\\w{10,80}(?=\\??:? ${type}\\b)`, 'gi'),
  // 0x44782fce075483666c81899cb65921c9, unless it is called a key
  /0x(?<![\w"'`.]0x)(?<!(?:key|pass|salt|secret|seed|token)[^\n]{0,30}0x)[\da-f]{9,32}(?![\w"'`])/gi,
]

/** What a program calls its own members, and its constants: they may look as random as a key, in texts too. */
export const wordsOfCode = (source: string): Set<string> =>
  new Set(forms.flatMap((form) => source.match(form) ?? []))
