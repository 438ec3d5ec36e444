/** What an event outside of the app asks an agent to do. */
export type TriggerRunRequest = {
  text: string
  /** The same for each report of one event. */
  dedupeKey: string
  metadata: Record<string, unknown>
}
