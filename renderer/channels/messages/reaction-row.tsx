/*
 * Shows one button per emoji with the number of those who reacted, their names in the tooltip and
 * a toggle on click.
 */
import { useTarvioAgents } from '../../org/index.ts'
import { CURRENT_REACTOR } from './message-hover-actions.tsx'

type ReactionRowProps = {
  /** By emoji: the names of those who reacted, or the ids of agents. */
  reactions: Record<string, string[]>
  onToggle: (emoji: string) => void
}

export function ReactionRow({ reactions, onToggle }: ReactionRowProps) {
  const { agents } = useTarvioAgents()
  // A reactor that matches no agent id stays as it is, which lets "You" through and shows the bare
  // id of an agent that isn't listed.
  const nameOf = (reactor: string) => agents.find(({ id }) => id === reactor)?.name ?? reactor
  return (
    <div className="reaction-row">
      {Object.entries(reactions).map(([emoji, reactors]) => (
        <button
          key={emoji}
          type="button"
          aria-pressed={reactors.includes(CURRENT_REACTOR)}
          title={[`${emoji} reacted by:`, ...reactors.map(nameOf)].join('\n')}
          onClick={() => onToggle(emoji)}
        >
          {emoji} <b>{reactors.length}</b>
        </button>
      ))}
    </div>
  )
}
