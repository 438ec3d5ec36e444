/*
 * Lists the installed orbs and the templates under one search, and starts building, opening and
 * removing them. The list comes from the session store and is not changed here: a removal goes to
 * the main process through the bridge, and the row goes when the store's list does. Both ways of
 * building end in buildOrb, with a template's prompt or without one.
 */
import { useState } from 'react'
import {
  Badge,
  Button,
  ConfirmDialog,
  EmptyState,
  IconButton,
  icons,
  ListRow,
  PanelPage,
  ScrollArea,
  SearchField,
  SectionHeading,
  useRequest,
} from '../kit/index.ts'
import { OrbIcon } from '../shell/toolbar-icons.tsx'
import type { InstalledOrb } from '../state/session-store-types.ts'
import { useSessionStore } from '../stores.ts'
import { OrbImg } from './orb-picture.tsx'
import { type OrbTemplate, TEMPLATES } from './orb-templates.ts'
import './orb-manager-panel.css'

/** The user's orbs, and six that the assistant can write right away. */
export function OrbManagerPanel() {
  const orbs = useSessionStore((state) => state.installedOrbs)
  // Read without subscribing, as these are functions to call and not values to draw.
  const { closeOrbManager, buildOrb } = useSessionStore.getState()
  // The field appears from three orbs on, but stays while it holds text. Otherwise, removing the
  // third orb during a search would take the field away and leave a filter that nobody could
  // clear.
  const [search, setSearch] = useState('')
  // The orb in question, kept whole for its name and id. Null means that the dialog is closed.
  const [removed, setRemoved] = useState<InstalledOrb | null>(null)

  const { busy, error, run, clearError } = useRequest('The orb could not be removed')

  // Ignores case, and one matching text is enough. An empty search is part of every text and so
  // finds everything; spaces are not trimmed and count as typed.
  const isFound = (...texts: string[]) => texts.some((text) => text.toLowerCase().includes(search.toLowerCase()))
  const shownOrbs = orbs.filter(({ manifest }) => isFound(manifest.name, manifest.description))
  const shownTemplates = TEMPLATES.filter(({ name, desc }) => isFound(name, desc))
  // Serves both as the way out of the dialog and as the callback of the removal. The error is
  // cleared too, or the next orb's question would open with the message of the last one.
  const closeQuestion = () => {
    setRemoved(null)
    clearError()
  }
  return (
    <PanelPage label="Orbs" className="orb-manager">
      <header>
        <OrbIcon size={14} color="var(--tarvio-accent)" />
        <h2>Orbs</h2>
        {orbs.length > 0 && <Badge>{orbs.length}</Badge>}
        <Button size="small" icon={icons.add} onClick={() => void buildOrb()}>
          New
        </Button>
        <IconButton place="header" icon={icons.close} label="Close orbs" onClick={closeOrbManager} />
      </header>
      {(orbs.length > 2 || search) && <SearchField value={search} onChange={setSearch} placeholder="Search..." />}
      <ScrollArea>
        {orbs.length === 0 && !search && (
          <EmptyState icon={EmptyCircle} title="No orbs yet" hint="Build one or pick a template" />
        )}
        {shownOrbs.length > 0 && (
          <section aria-label="Your orbs">
            <SectionHeading title="Your orbs" />
            {shownOrbs.map((orb) => (
              <InstalledItem key={orb.manifest.id} orb={orb} onRemove={() => setRemoved(orb)} />
            ))}
          </section>
        )}
        {shownTemplates.length > 0 && (
          <section aria-label="Templates">
            <SectionHeading title="Templates" />
            {shownTemplates.map((template) => (
              <TemplateItem key={template.id} t={template} onBuild={() => void buildOrb(template.prompt)} />
            ))}
          </section>
        )}
      </ScrollArea>
      <ConfirmDialog
        open={removed !== null}
        title={`Remove ${removed?.manifest.name}?`}
        verb="Remove"
        busy={busy && 'Removing…'}
        onConfirm={() => removed && void run(() => tarvio.uninstallOrb(removed.manifest.id), closeQuestion)}
        onCancel={closeQuestion}
      >
        What it keeps in its database is deleted too.
        {error && <p role="alert">{error}</p>}
      </ConfirmDialog>
    </PanelPage>
  )
}

function InstalledItem({ orb: { manifest }, onRemove }: { orb: InstalledOrb; onRemove: () => void }) {
  // The badge counts the tools: one gives "1 tool", three give "3 tools", none gives no badge. The
  // comparison with 0 matters, as React would draw a bare 0.
  const { id, name, description, tools } = manifest
  return (
    <ListRow
      picture={<OrbImg orbId={id} name={name} />}
      title={name}
      detail={description}
      trailing={tools.length > 0 && <Badge>{`${tools.length} tool${tools.length > 1 ? 's' : ''}`}</Badge>}
      actions={<IconButton place="row" icon={icons.remove} label="Remove" onClick={onRemove} />}
      onOpen={() => useSessionStore.getState().openOrbPanel(id)}
    />
  )
}

/**
 * Has no onOpen, unlike an installed orb: there is nothing to open yet, and only the button starts
 * a build.
 */
function TemplateItem({ t, onBuild }: { t: OrbTemplate; onBuild: () => void }) {
  return (
    <ListRow
      picture={
        <span className="orb-picture" aria-hidden>
          {t.icon}
        </span>
      }
      title={t.name}
      detail={t.desc}
      actions={
        <Button size="small" onClick={onBuild}>
          Build
        </Button>
      }
    />
  )
}

/**
 * Handed to EmptyState as a component and not as an element, so it has to remain a function. The
 * glyph is hidden from screen readers, as the title beside it says the same in words.
 */
function EmptyCircle() {
  return (
    <span className="orb-manager-glyph" aria-hidden>
      ◎
    </span>
  )
}
