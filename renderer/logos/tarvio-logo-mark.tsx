import mark from './tarvio-mark.png'
import './marks.css'

type TarvioLogoMarkProps = {
  size?: number
  /** The colour of the text around it, unless told otherwise. */
  color?: string
}

export function TarvioLogoMark({ size = 13, color }: TarvioLogoMarkProps) {
  const style = { width: size, height: size, background: color, maskImage: `url("${mark}")` }
  return <span className="mark" role="img" aria-label="Tarvio" style={style} />
}
