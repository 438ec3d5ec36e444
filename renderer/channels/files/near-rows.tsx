import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { NearItem, NearItems } from '../../chat/conversation/index.ts'
import { menuKeys, moveFocus, ScrollArea } from '../../kit/index.ts'

const ROWS_TOGETHER = 100
/** Of a `TreeRow`. */
export const FILE_ROW_HEIGHT = 26

type NearRowsProps<Row> = {
  rows: readonly Row[]
  /** In pixels. */
  rowHeight: number
  label: string
  /** The first rows of a block are where Tab leads to; the arrow keys lead on. */
  children: (row: Row, isTabStop: boolean) => ReactNode
}

/** Folders and logs have thousands of rows. Only those near the view are drawn. */
export function NearRows<Row>({ rows, rowHeight, label, children }: NearRowsProps<Row>) {
  const list = useRef<HTMLDivElement>(null)
  const [nearItems] = useState(() => new NearItems())
  const starts = rows.flatMap((_, index) => (index % ROWS_TOGETHER === 0 ? [index] : []))
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.target instanceof HTMLButtonElement) moveFocus(event, 'button[aria-current]', menuKeys)
  }
  return (
    <ScrollArea ref={list} className="file-rows" role="group" aria-label={label} onKeyDown={onKeyDown}>
      {starts.map((start) => {
        const block = rows.slice(start, start + ROWS_TOGETHER)
        return (
          <NearItem
            key={start}
            list={list}
            nearItems={nearItems}
            height={block.length * rowHeight}
            isInView={start === 0}
          >
            {() => block.map((row, index) => children(row, index === 0))}
          </NearItem>
        )
      })}
    </ScrollArea>
  )
}

/** In the place of rows that there are not. */
export function RowNote({ depth, text }: { depth: number; text: string }) {
  return (
    <p className="file-row-note" style={{ paddingLeft: 24 + depth * 14 }}>
      {text}
    </p>
  )
}
