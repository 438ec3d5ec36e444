/**
 * Files can be dropped anywhere on the overlay, and go to the composer. What it takes itself is left to it, what is over a place
 * that takes files to that, and all to a dialog that asks for files.
 */

const DROP_ZONE = '[data-drop-zone]'

type Answers = {
  /** Every drag needs the window to take the mouse. */
  dragged: () => void
  filesOverPage: (areOver: boolean) => void
  dropped: (files: File[]) => void
}

/** Returns the function that ends it. */
export function followFileDrags({ dragged, filesOverPage, dropped }: Answers): () => void {
  const listening = new AbortController()
  const { signal } = listening

  /** Text stays with the fields. Elsewhere the browser would open a dropped link in place of the page. */
  const over = (event: DragEvent) => {
    dragged()
    if (!carriesFiles(event) && isInField(event)) return
    event.preventDefault()
    event.dataTransfer!.dropEffect = carriesFiles(event) && (isInZone(event) || !asksForFiles()) ? 'copy' : 'none'
  }
  const enter = (event: DragEvent) => {
    over(event)
    if (carriesFiles(event)) filesOverPage(!isInZone(event) && !asksForFiles())
  }
  /** Frames tell nothing of what happens to the drag inside them. */
  const leave = ({ relatedTarget: entered }: DragEvent) => {
    if (!entered || entered instanceof HTMLIFrameElement) filesOverPage(false)
  }
  const drop = (event: DragEvent) => {
    if (event.defaultPrevented || !carriesFiles(event)) return
    event.preventDefault()
    if (!asksForFiles()) dropped([...event.dataTransfer!.files])
  }

  document.addEventListener('dragenter', enter, { signal })
  document.addEventListener('dragover', over, { signal })
  document.addEventListener('dragleave', leave, { signal })
  document.addEventListener('drop', () => filesOverPage(false), { signal, capture: true }) // a field may stop the event
  document.addEventListener('drop', drop, { signal })
  return () => listening.abort()
}

function carriesFiles({ dataTransfer }: DragEvent): boolean {
  return dataTransfer?.types.includes('Files') ?? false
}

function asksForFiles(): boolean {
  return document.querySelector(`[role$="dialog"] ${DROP_ZONE}`) !== null
}

function isInZone({ target }: DragEvent): boolean {
  return target instanceof Element && target.closest(DROP_ZONE) !== null
}

function isInField({ target }: DragEvent): boolean {
  return target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null
}
