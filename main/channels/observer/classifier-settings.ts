export type ChannelClassifierSettings = {
  /** How long an agent keeps quiet in a channel after it acted there. */
  squelchMs: number
  /** The same while it works on something for the channel. */
  activeTaskSquelchMs: number
  /** Judges for all agents that can run on it. */
  classifierModel: string
}

/** A time that is no number never silences an agent. */
export function readChannelClassifierSettings(environment: NodeJS.ProcessEnv): ChannelClassifierSettings {
  return {
    squelchMs: Number(environment['TARVIO_CHANNEL_CLASSIFIER_SQUELCH_MS'] ?? 30_000),
    activeTaskSquelchMs: Number(environment['TARVIO_CHANNEL_CLASSIFIER_ACTIVE_TASK_SQUELCH_MS'] ?? 5_000),
    classifierModel: environment['CHANNEL_CLASSIFIER_MODEL']?.trim() || 'claude-haiku-4-5',
  }
}
