/** A light bulb: somebody thought of something. */
export function NarrationIcon({ size = 14 }: { size?: number }) {
  // The lines take the colour of the surrounding text, and the 24-unit box scales to any size;
  // aria-hidden keeps the drawing from being read aloud.
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.4"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      <path d="M9.2 16.4c0-1.5-.6-2.4-1.5-3.4a6 6 0 1 1 8.6 0c-.9 1-1.5 1.9-1.5 3.4z" />
      <path d="M9.6 19h4.8M10.6 21.4h2.8" />
    </svg>
  )
}
