/** "OrderLines" as an address has it: "order-lines". */
export const dashed = (name: string): string => name.replace(/([a-z\d])([A-Z])/g, '$1-$2').toLowerCase()
