import './logo.css'

type LogoProps = {
  /** The address of the picture. */
  picture: string
  name: string
  size?: number
}

/** The mark of a company, program or service, as a picture whose colours suit both themes. */
export function Logo({ picture, name, size = 13 }: LogoProps) {
  return (
    <span className="kit-logo" style={{ width: size, height: size }}>
      <img src={picture} alt={name} />
    </span>
  )
}
