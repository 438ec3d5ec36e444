/** How the installation of a built-in skill goes. */
export type SkillStatus = {
  name: string
  state: 'pending' | 'downloading' | 'validating' | 'installed' | 'skipped' | 'failed'
  error?: string
}

export type SkillPushes = {
  'tarvio:skill-status': [status: SkillStatus]
}
