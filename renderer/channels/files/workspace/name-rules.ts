/** Which names an entry of a folder may get. The answer is what is wrong with one, or nothing. */
type Listing = readonly { name: string }[]

export function nameProblem(name: string, listing: Listing): string {
  if (!name) return 'Name is required'
  if (name.includes('/')) return 'Name cannot contain "/"'
  if (name.includes('\\')) return 'Name cannot contain "\\"'
  return listing.some((entry) => entry.name === name) ? `"${name}" already exists` : ''
}

/** A new file takes the place of what has its name, and for some file systems "Notes" is "notes". */
export function createProblem(name: string, listing: Listing): string {
  const taken = listing.find((entry) => fold(entry.name) === fold(name))
  return nameProblem(name, []) || (taken ? `"${taken.name}" already exists` : '')
}

const fold = (name: string) => name.normalize().toLowerCase()
