/*
 * Splits a text into lines, parses each as JSON and lists them newest first, one row per line. A
 * row opens to show its value indented, and a line that does not parse is shown raw and marked as
 * broken.
 */
import { useMemo, useState } from 'react'
import { EmptyState, icons } from '../../../kit/index.ts'
import { NearRows } from '../near-rows.tsx'

const ROW_HEIGHT = 26
/** More does not fit in one line. */
const MAX_PREVIEW_LENGTH = 1_000

/**
 * The index counts the non-empty lines from the top, before the reversal: "a\n\nb" gives a 0 and b
 * 1. Lines appended later thus leave the keys of the older rows, and their open state, alone.
 */
type Line = { index: number; raw: string }

/** A log of JSON values, the latest first. */
export function JsonLines({ text }: { text: string }) {
  const lines = useMemo(() => parseJsonl(text).reverse(), [text])
  if (lines.length === 0) return <EmptyState icon={icons.file} title="Empty file" />
  return (
    <NearRows rows={lines} rowHeight={ROW_HEIGHT} label="Lines, the latest first">
      {(line, isTabStop) => <JsonLine key={line.index} raw={line.raw} isTabStop={isTabStop} />}
    </NearRows>
  )
}

function parseJsonl(text: string): Line[] {
  return text
    .split('\n')
    .filter((raw) => raw !== '')
    .map((raw, index) => ({ index, raw }))
}

function JsonLine({ raw, isTabStop }: { raw: string; isTabStop: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const value = useMemo(() => readJson(raw), [raw])
  const preview = (value ? JSON.stringify(value.json) : raw).slice(0, MAX_PREVIEW_LENGTH)
  return (
    <div className="json-line" data-broken={value === null}>
      <button
        type="button"
        title={preview}
        tabIndex={isTabStop ? 0 : -1}
        aria-current={false}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {isOpen ? '▾' : '▸'} {preview}
      </button>
      {isOpen && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and the keyboard must get there.
        <pre tabIndex={0}>{value ? JSON.stringify(value.json, null, 2) : raw}</pre>
      )}
    </div>
  )
}

/**
 * The wrapper keeps the valid JSON value null, which gives { json: null }, apart from a line that
 * fails to parse.
 */
function readJson(raw: string): { json: unknown } | null {
  try {
    return { json: JSON.parse(raw) }
  } catch {
    return null
  }
}
