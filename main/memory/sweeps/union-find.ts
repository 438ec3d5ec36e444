/** Groups that grow together as their items are joined. */
export class UnionFind<Item> {
  /** An item without a parent stands for its group. */
  readonly #parents = new Map<Item, Item>()

  /** The item that stands for the group. */
  find(item: Item): Item {
    let at = item
    for (let parent = this.#parents.get(at); parent !== undefined; parent = this.#parents.get(at)) {
      const grandparent = this.#parents.get(parent)
      if (grandparent !== undefined) this.#parents.set(at, grandparent) // the next search has half the way
      at = parent
    }
    return at
  }

  union(a: Item, b: Item): void {
    const [from, to] = [this.find(a), this.find(b)]
    if (from !== to) this.#parents.set(from, to)
  }
}
