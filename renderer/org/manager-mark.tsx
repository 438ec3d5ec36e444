import { icons } from '../kit/index.ts'

/** Beside the name of an agent that leads others. */
export function ManagerMark({ size }: { size: number }) {
  return <icons.manager size={size} weight="fill" role="img" aria-hidden={false} aria-label="Manager" />
}
