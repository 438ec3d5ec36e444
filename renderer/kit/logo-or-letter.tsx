import { useState } from 'react'
import './logo-or-letter.css'

type LogoOrLetterProps = {
  /** The first that can be loaded is shown, and the first letter of the name where none can. */
  pictures: readonly (string | null | undefined)[]
  name: string
  size: number
  /** A `badge` is round; a `tile` is square, and its letter a capital. */
  look?: 'badge' | 'tile'
  /** Leaves its place empty instead of showing a letter. */
  letterless?: boolean
  /** Of the ground behind the letter, which is then white. */
  color?: string | undefined
  /** Only where no name stands beside it. */
  alt?: string
}

/** The mark of something that others have named and drawn: a connected service, an MCP server, an app. */
export function LogoOrLetter(props: LogoOrLetterProps) {
  const { pictures, name, size, look = 'tile', letterless = false, color, alt = '' } = props
  const [failed, setFailed] = useState<readonly string[]>([])
  const picture = pictures.find((address) => address && !failed.includes(address))
  const [letter = '?'] = name.trim()
  return (
    <span
      className="kit-logo-or-letter"
      data-look={look}
      data-letter={!picture && !letterless}
      style={{
        ...{ width: size, height: size, fontSize: Math.round(size * 0.5) },
        ...(color && !picture && { background: color, color: '#fff' }),
      }}
    >
      {picture ? (
        <img
          src={picture}
          alt={alt}
          loading="lazy"
          decoding="async"
          draggable={false}
          referrerPolicy="no-referrer"
          onError={() => setFailed([...failed, picture])}
        />
      ) : (
        !letterless && <span aria-hidden={!alt}>{look === 'tile' || color ? letter.toUpperCase() : letter}</span>
      )}
    </span>
  )
}
