import { appendFileSync, closeSync, fstatSync, openSync, readSync } from 'node:fs'

const LINE_BREAK = 0x0a

/** A line that was cut off by a crash or a full disk stands for itself: the new one begins behind it. */
export function appendLine(path: string, line: string): void {
  const file = openSync(path, 'a+')
  try {
    appendFileSync(file, `${endsWithinLine(file) ? '\n' : ''}${line}\n`)
  } finally {
    closeSync(file)
  }
}

function endsWithinLine(file: number): boolean {
  const { size } = fstatSync(file)
  const last = Buffer.alloc(1)
  return size > 0 && readSync(file, last, 0, 1, size - 1) === 1 && last[0] !== LINE_BREAK
}
