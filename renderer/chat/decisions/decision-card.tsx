import { motion } from 'motion/react'
import { type ReactNode, useId } from 'react'
import { appearances, icons, OneLine } from '../../kit/index.ts'
import './decision-card.css'

type DecisionCardProps = {
  /** A permission is asked for, something was refused, or a plan waits. */
  kind: 'permission' | 'denied' | 'plan'
  title: string
  /** At the right end of the heading. */
  aside?: string
  children: ReactNode
}

const headIcons = { permission: icons.permission, denied: icons.permission, plan: icons.plan }

/** What the cards below the conversation have in common. They fade away when they stand in an `AnimatePresence`. */
export function DecisionCard({ kind, title, aside, children }: DecisionCardProps) {
  const titleId = useId()
  const Icon = headIcons[kind]
  return (
    <motion.section
      className="decision-card"
      data-kind={kind}
      role="alert" // it comes by itself
      aria-labelledby={titleId}
      {...appearances.decision}
    >
      <header>
        <Icon size={14} weight="bold" />
        <h3 id={titleId}>{title}</h3>
        {aside && <OneLine>{aside}</OneLine>}
      </header>
      <div className="decision-card-body">{children}</div>
    </motion.section>
  )
}
