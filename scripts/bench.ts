/** Measures how quick the app is: runs every `bench/*.bench.ts` and prints each figure beside its yardstick. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Figure } from '../bench/figure.ts'

const folder = join(import.meta.dirname, '../bench')
const figures: Figure[] = []
for (const file of readdirSync(folder).filter((name) => name.endsWith('.bench.ts'))) {
  console.log(`Measuring ${file.replace('.bench.ts', '')}…`)
  const { measure }: { measure: () => Promise<Figure[]> } = await import(join(folder, file))
  figures.push(...(await measure()))
}
console.table(Object.fromEntries(figures.map(({ figure, ...values }) => [figure, values])))
