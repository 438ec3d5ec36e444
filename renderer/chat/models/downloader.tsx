/*
 * Draws a foldable menu section that offers the recommended local models not yet installed, with a
 * search field that narrows them. A row's button starts a pull in the local models store, and the
 * store's progress entry for that id comes back to the row as a progress bar or a failure text.
 * Once the store lists a model as installed, its row drops out. Whether the section is open is
 * kept in localStorage.
 */
import { type KeyboardEvent, type MouseEvent, useState } from 'react'
import {
  Button,
  FoldBody,
  icons,
  MenuDivider,
  MenuRow,
  OneLine,
  Progress,
  ScrollArea,
  SearchField,
} from '../../kit/index.ts'
import { LocalModelLogo } from '../../logos/index.ts'
import type { RecommendedLocalModel } from '../../state/model-catalog.ts'
import { useLocalModels } from '../../stores.ts'
import {
  describeDownload,
  describeFailure,
  findModels,
  isDownloaderOpen,
  modelsToDownload,
  rememberDownloader,
} from './downloads.ts'
import './downloader.css'

/**
 * A function, so that an exception from reading localStorage arises inside the try blocks of
 * isDownloaderOpen and rememberDownloader and not while rendering.
 */
const storage = () => localStorage

/** Local models that are worth having, and that Ollama fetches on a click. */
export function DownloaderSection() {
  const [isOpen, setOpen] = useState(() => isDownloaderOpen(storage))
  const toggle = () => {
    rememberDownloader(storage, !isOpen)
    setOpen(!isOpen)
  }
  const Arrow = isOpen ? icons.opened : icons.closed
  return (
    <>
      <MenuDivider />
      <MenuRow
        label="Download local models"
        trailing={
          <>
            <span className="downloader-free">— Free</span>
            <Arrow size={12} />
          </>
        }
        aria-expanded={isOpen}
        keepsOpen
        onChoose={toggle}
      />
      <FoldBody open={isOpen}>
        <ModelsToDownload />
      </FoldBody>
    </>
  )
}

function ModelsToDownload() {
  const installed = useLocalModels((state) => state.localModels)
  const [typed, setTyped] = useState('')
  const missing = modelsToDownload(installed)
  return (
    <div ref={unfoldInView} className="downloader">
      <SearchField value={typed} onChange={setTyped} onKeyDown={keepTyping} placeholder="Find model..." />
      <ScrollArea className="downloader-models">
        {missing.length ? (
          findModels(missing, typed).map((model) => <ModelToDownload key={model.id} model={model} />)
        ) : (
          <p>All recommended models installed.</p>
        )}
      </ScrollArea>
    </div>
  )
}

/** In a low window, most of it would open below the end of the menu. */
function unfoldInView(downloader: HTMLElement | null) {
  if (!downloader) return
  // The observer reports once at the start and again at each change of size, so the scrolling
  // follows the fold as it opens. With 'nearest', nothing moves while the section is already in
  // view.
  const unfolding = new ResizeObserver(() => downloader.scrollIntoView({ block: 'nearest' }))
  unfolding.observe(downloader.closest('.kit-fold-body')!)
  return () => unfolding.disconnect()
}

/** The menu moves by letters, and the page has uses for keys too. */
function keepTyping(event: KeyboardEvent) {
  // Only the propagation ends here, not the default action, so a letter still lands in the field.
  // The four keys let through go on to the menu.
  if (!['ArrowUp', 'ArrowDown', 'Tab', 'Escape'].includes(event.key)) event.stopPropagation()
}

function ModelToDownload({ model }: { model: RecommendedLocalModel }) {
  const { id, label, sizeLabel } = model
  const progress = useLocalModels((state) => state.localModelPullProgress[id])
  // At most one of the two is set. An 'error' status gives a failure and no download, which brings
  // the button back for another try.
  const [download, failure] = [describeDownload(progress), describeFailure(progress)]
  const [earlierFailure] = useState(failure) // must not scroll the menu as that opens
  const { pullLocalModel } = useLocalModels.getState()
  // A mouse press leaves the focus where it was, since onMouseDown prevents the default. The focus
  // therefore moves only from a button that already had it, and before the pull starts, while the
  // button is still in the document.
  const start = ({ currentTarget: button }: MouseEvent) => {
    // The button goes, and the next model is found from the search field.
    if (document.activeElement === button) button.closest('.downloader')?.querySelector('input')?.focus()
    void pullLocalModel(id)
  }
  return (
    <div className="downloader-model">
      <LocalModelLogo modelName={id} size={17} />
      <div>
        {label}
        {download ? (
          <>
            <Progress label={`Downloading ${label}`} value={download.share} />
            <small>
              <OneLine>{download.status}</OneLine>
              <span>{download.size}</span>
            </small>
          </>
        ) : (
          <small>{sizeLabel}</small>
        )}
      </div>
      {!download && (
        <Button
          size="small"
          icon={icons.download}
          role="menuitem"
          tabIndex={-1}
          title={`Download ${label} (${sizeLabel})`}
          onMouseDown={(event) => event.preventDefault()}
          onClick={start}
        >
          Get
        </Button>
      )}
      {failure && (
        <small ref={failure === earlierFailure ? undefined : bringIntoView} role="alert">
          {failure}
        </small>
      )}
    </div>
  )
}

/** Below the last row that fits, nobody would see why nothing happens. */
function bringIntoView(text: HTMLElement | null) {
  text?.scrollIntoView({ block: 'nearest' })
}
