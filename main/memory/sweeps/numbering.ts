/** Gives each text a number, from 0 on: numbers take little room, and are quick to compare. */
export class Numbering {
  readonly #numbers = new Map<string, number>()
  readonly #names: string[] = []

  get size(): number {
    return this.#names.length
  }

  numberOf(name: string): number {
    const known = this.#numbers.get(name)
    if (known !== undefined) return known
    // A copy: a word that was cut out of a text would keep all of that text in memory.
    const copy = Buffer.from(name).toString()
    const number = this.#names.push(copy) - 1
    this.#numbers.set(copy, number)
    return number
  }

  nameOf(number: number): string {
    return this.#names[number]!
  }
}
