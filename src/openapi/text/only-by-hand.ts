/** For text that can't be changed without a risk to what stands around it. */
export const onlyByHand = (): Error => new Error('This part of the text can only be changed by hand.')
