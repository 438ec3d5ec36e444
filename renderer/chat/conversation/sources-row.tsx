/*
 * Shows the sources that an answer cites as a short stack of site buttons beside their total.
 */
import { type CitationSource, citedSources } from './citation-sources.ts'
import { SiteButton } from './site-button.tsx'
import './sources-row.css'

/**
 * Limits the icons but not the total: eight cited sources give five buttons and the words "8
 * sources".
 */
const MAX_ICONS = 5

/** The sites that an answer rests on. */
export function SourcesRow({ sources, answer }: { sources: readonly CitationSource[]; answer: string }) {
  const cited = citedSources(sources, answer)
  return (
    <div className="sources">
      <span>
        {cited.slice(0, MAX_ICONS).map(({ title, url }, index) => (
          <SiteButton key={url} place="stack" title={title} url={url}>
            {index + 1}
          </SiteButton>
        ))}
      </span>
      {cited.length === 1 ? '1 source' : `${cited.length} sources`}
    </div>
  )
}
