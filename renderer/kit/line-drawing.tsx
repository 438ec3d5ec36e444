import type { ReactNode } from 'react'

type LineDrawingProps = { size: number | undefined; color?: string | undefined; stroke?: number; children: ReactNode }

/** For icons of our own: lines on a square of 24 units, in the colour of the text around them. */
export function LineDrawing({ size = 17, color = 'currentColor', stroke = 1.2, children }: LineDrawingProps) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke={color}
      strokeWidth={stroke}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      {children}
    </svg>
  )
}
