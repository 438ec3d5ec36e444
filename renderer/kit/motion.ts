/**
 * How things appear, leave and move, for the animation library: spread one of these on a `motion` element inside
 * `AnimatePresence`. The timings that stylesheets use stand in `theme.css`. Where the system asks for reduced
 * motion, `PageRoot` lets only the fades play.
 */
import type { MotionNodeAnimationOptions, Transition } from 'motion/react'

/** The chat card, the panels above it and whatever changes its place or width with them. */
export const TRANSITION: Transition = { duration: 0.26, ease: [0.4, 0, 0.1, 1] }

/** A panel rises a little farther than it sinks. */
export const panel = {
  ...appearing({ y: 14, scale: 0.98 }, TRANSITION),
  exit: { opacity: 0, y: 10, scale: 0.985 },
}

/** Cards that make room for one that is moved. */
export const GLIDE: Transition = { type: 'spring', stiffness: 320, damping: 32 }

const ease = 'easeOut'

/** From 4 px nearer to the trigger. */
export const popUp = {
  above: appearing({ y: 4 }, { duration: 0.12, ease }),
  below: appearing({ y: -4 }, { duration: 0.12, ease }),
  right: appearing({ x: -4 }, { duration: 0.1, ease }),
}
export const dialog = appearing({ scale: 0.955 }, { duration: 0.15, ease })
export const backdrop = appearing({}, { duration: 0.15, ease })
export const sidePanel = appearing({ x: '100%' }, { type: 'spring', stiffness: 300, damping: 32 })
export const drawer = appearing({ x: '100%' }, { duration: 0.22, ease })
export const toast = appearing({ x: 40, scale: 0.95 }, { duration: 0.2, ease })
export const fileDrop = appearing({}, { duration: 0.12, ease })
export const briefToast = appearing({ y: 8 }, { duration: 0.2, ease })
export const message = appearing({ y: 6 }, { duration: 0.15, ease })
export const queuedMessage = {
  ...appearing({ y: 8 }, { duration: 0.15, ease }),
  exit: { opacity: 0, scale: 0.95 },
}
export const decision = appearing({ y: 8 }, { duration: 0.2, ease })
export const toolRows = appearing({}, { duration: 0.12, ease })
export const toolSummary = appearing({ y: 3 }, { duration: 0.1, ease })
export const smallControl = appearing({ scale: 0.8 }, { duration: 0.1, ease })
export const chip = appearing({ scale: 0.85 }, { duration: 0.12, ease })
export const tab = appearing({}, { duration: 0.12, ease })

/** These make room for themselves, so the element must hide what overflows it. */
export const fold = appearing({ height: 0 }, { duration: 0.15, ease })
export const banner = appearing({ height: 0 }, { duration: 0.2, ease })

function appearing(from: { x?: number | string; y?: number; scale?: number; height?: number }, transition: Transition) {
  const inPlace = { x: 0, y: 0, scale: 1, height: 'auto' }
  const to = Object.fromEntries(Object.keys(from).map((key) => [key, inPlace[key as keyof typeof inPlace]]))
  return {
    initial: { opacity: 0, ...from },
    animate: { opacity: 1, ...to },
    exit: { opacity: 0, ...from },
    transition,
  } satisfies MotionNodeAnimationOptions
}
