/**
 * Measures how quick the app is: runs every `bench/*.bench.ts`, or those that are named, and prints each figure beside its
 * yardstick.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Figure } from '../bench/figure.ts'

const folder = join(import.meta.dirname, '../bench')
const figures: Figure[] = []
const all = readdirSync(folder).flatMap((file) => (file.endsWith('.bench.ts') ? [file.replace('.bench.ts', '')] : []))
for (const name of process.argv.length > 2 ? process.argv.slice(2) : all) {
  console.log(`Measuring ${name}…`)
  const { measure }: { measure: () => Promise<Figure[]> } = await import(join(folder, `${name}.bench.ts`))
  figures.push(...(await measure()))
}
console.table(Object.fromEntries(figures.map(({ figure, ...values }) => [figure, values])))
