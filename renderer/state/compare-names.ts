/** In the order of the user's language. */
export const compareNames = compareWith({})

/** "Café" and "cafe" are one name here. */
export const compareLetters = compareWith({ sensitivity: 'base' })

/** The browser takes 10 ms to get ready for it, so not before there is something to compare. */
function compareWith(options: Intl.CollatorOptions) {
  let collator: Intl.Collator | null = null
  return (one: string, other: string) => {
    collator ??= new Intl.Collator(undefined, options)
    return collator.compare(one, other)
  }
}
