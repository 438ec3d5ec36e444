import type { TarvioEngine } from '../engine/index.ts'
import type { JsonRecordFile } from '../files/json-record-file.ts'
import type { OrganisationMemories } from '../memory/index.ts'
import type { OrgFiles } from './chart/org-files.ts'

type Dependencies = {
  file: JsonRecordFile
  orgFiles: Pick<OrgFiles, 'listOrgs'>
  tarvioEngine: () => Pick<TarvioEngine, 'setActiveOrgIdHint'>
  organisationMemories: Pick<OrganisationMemories, 'setActiveOrgIdHint'>
}

/**
 * The organisation that the user is looking at. It is known after a restart as well: whoever writes from a phone may be answered
 * before there is a page, and means the same one as before.
 */
export class ShownOrganisation {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  show(orgId: string | null): void {
    const { file, tarvioEngine, organisationMemories } = this.#dependencies
    tarvioEngine().setActiveOrgIdHint(orgId)
    organisationMemories.setActiveOrgIdHint(orgId)
    if (file.read().orgId !== orgId) file.updateIfPossible({ orgId })
  }

  /** For the account that has just been mounted. */
  restore(): void {
    const { file, orgFiles } = this.#dependencies
    const shown = orgFiles.listOrgs().find(({ id }) => id === file.read().orgId)
    if (shown) this.show(shown.id)
  }
}
