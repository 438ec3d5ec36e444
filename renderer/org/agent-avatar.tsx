import { useEffect } from 'react'
import { Avatar } from '../kit/index.ts'
import { useSprites } from '../stores.ts'
import { initialsOf } from './sprites.ts'

type AgentAvatarProps = { agentId: string; agentName?: string | undefined; size?: number }

/** The face of the agent's figure; its initials until the picture is there, and where there is none. */
export function AgentAvatar({ agentId, agentName, size = 28 }: AgentAvatarProps) {
  const { loadProfile, startFollowing } = useSprites.getState()
  const sprite = useSprites(({ getAgentSprite }) => getAgentSprite(agentId))
  const picture = useSprites(({ profiles }) => profiles[sprite])
  const name = agentName || agentId
  useEffect(() => {
    startFollowing()
    void loadProfile(sprite)
  }, [sprite, loadProfile, startFollowing])
  return <Avatar key={sprite} of="agent" size={size} initials={initialsOf(name)} picture={picture} alt={name} />
}
