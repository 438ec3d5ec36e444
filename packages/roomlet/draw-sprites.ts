/**
 * Draws the pictures of all figures, by `npm run draw`: how each walks, and its face. They are stored beside this program,
 * where the app finds them too.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { type Color, drawFigure, type Facing, groundOf, HEIGHT, type Pixels, WIDTH } from './figure.ts'

const FOLDER = join(import.meta.dirname, 'assets/processed')
const NAMES = `
  abel aria ash2 axel beth blake bree bria carl cass clay cole cruz dane dara dawn demi drew elio elsa evan faye
  fern finn ford gaia greg gwen hank hawk hope hugo igor iris isla ivan jade jett june juno kade karl kent kira
  knox lark lars lena lily luna lyra mack mars maya mila mort moss nell neve nika nina nora odin omar opal otto
  paul pink prue quinn reed remi ross ruth sage sean shay skye tate theo tina troy ulma uma2 vera vic2 vince wade
  wendy willa wynn xavi xyla yael yara yoshi zane zara zeke zelda
  morty dexter nova rio
`
/** The rows of a sheet; its columns are the steps. */
const FACINGS: Facing[] = ['down', 'left', 'right', 'up']
const STEPS = [0, 1, 2] as const
/** Faces are shown small and in circles, by programs that may blur what they enlarge. */
const FACE_SCALE = 4

mkdirSync(FOLDER, { recursive: true })
for (const name of NAMES.trim().split(/\s+/)) {
  const sheet = FACINGS.flatMap((facing) => {
    const steps = STEPS.map((step) => drawFigure(name, facing, step))
    return Array.from({ length: HEIGHT }, (_, row) => steps.flatMap((pixels) => pixels[row]!))
  })
  await write(sheet, `${name}_walk.png`)
  const face = drawFigure(name, 'down', 0).slice(0, WIDTH)
  await write(enlarge(face, groundOf(name)), `${name}_profile.png`)
}

function enlarge(pixels: Pixels, ground: Color): Pixels {
  const size = WIDTH * FACE_SCALE
  const at = (place: number) => Math.floor(place / FACE_SCALE)
  return Array.from({ length: size }, (_, y) =>
    Array.from({ length: size }, (_, x) => pixels[at(y)]?.[at(x)] ?? ground),
  )
}

async function write(pixels: Pixels, file: string) {
  const bytes = pixels.flat().flatMap((color) => (color ? [...color, 255] : [0, 0, 0, 0]))
  const raw = { width: pixels[0]!.length, height: pixels.length, channels: 4 as const }
  await sharp(Uint8Array.from(bytes), { raw }).png({ palette: true }).toFile(join(FOLDER, file))
}
