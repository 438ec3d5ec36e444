/** The skills that every installation has. */
export type PinnedSkill = {
  name: string
  source: { type: 'github'; repo: string; path: string; commitSha: string } | { type: 'bundled' }
  version: string
  /** Without one of them the skill is put there anew. */
  requiredFiles: string[]
}

export const PINNED_SKILLS: PinnedSkill[] = [
  {
    name: 'skill-creator',
    source: {
      type: 'github',
      repo: 'anthropics/skills',
      path: 'skills/skill-creator',
      commitSha: 'b0cbd3df1533b396d281a6886d5132f623393a9c',
    },
    version: '1.0.0',
    requiredFiles: [
      'SKILL.md',
      'agents/grader.md',
      'agents/comparator.md',
      'agents/analyzer.md',
      'references/schemas.md',
      'scripts/run_loop.py',
      'scripts/run_eval.py',
      'scripts/package_skill.py',
    ],
  },
]
