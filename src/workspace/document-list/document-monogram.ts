/** One letter or digit that stands for a document where its name has no room. */
export const documentMonogram = (name: string): string =>
  /[a-z\d\u4e00-\u9fff]/i.exec(name.replace(/\.(ya?ml|json)$/i, ''))?.[0].toUpperCase() ?? '?'
