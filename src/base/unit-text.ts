/** "1.8s" or "52ms", as a language writes it, with the digits that answers and logs have. */
export const unitText = (
  amount: number,
  unit: 'millisecond' | 'second' | 'minute',
  language: string,
  digits = 0,
): string =>
  amount.toLocaleString(`${language}-u-nu-latn`, {
    style: 'unit',
    unit,
    unitDisplay: 'narrow',
    useGrouping: false,
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  })
