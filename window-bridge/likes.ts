/** A user's like of an item of the marketplace, with how many there are. */
export type LikeState = { liked: boolean; count: number; updatedAt: number }

export type LikeRequests = {
  /** By the item's id. */
  'tarvio:likes-get-all': () => { likes: Record<string, LikeState> }
  'tarvio:likes-toggle': (request: { itemId: string }) => Pick<LikeState, 'liked' | 'count'>
}
