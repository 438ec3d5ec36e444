import type { ComponentProps, ReactNode } from 'react'
import { Card, OneLine } from '../kit/index.ts'
import './catalog-card.css'

type CatalogCardProps = Omit<ComponentProps<typeof Card>, 'label'> & {
  meta: string
  title: string
  /** What a press on the card does, when it isn't just opened. */
  verb?: string
  description: string
  action: ReactNode
  facts: ReactNode
  /** Small things at the end of the facts. */
  buttons: ReactNode
}

/** Something that the user can bring in: a skill, a plugin or an agent. */
export function CatalogCard(props: CatalogCardProps) {
  const { meta, title, verb, description, action, facts, buttons, children, ...card } = props
  return (
    <Card label={verb ? `${verb} ${title}` : title} {...card}>
      <div className="catalog-card" data-whole={card.expanded === true}>
        <div className="catalog-card-meta">
          <OneLine>{meta}</OneLine>
        </div>
        <div className="catalog-card-head">
          <h3 dir="auto">{title}</h3>
          {action}
        </div>
        <p dir="auto">{description}</p>
        <footer>
          <div className="catalog-card-facts">{facts}</div>
          <div className="catalog-card-buttons">{buttons}</div>
        </footer>
        {children}
      </div>
    </Card>
  )
}
