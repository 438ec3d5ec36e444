/** Where the agents of an imported team go, and what they are called there. */
import type { DiscoveredAgent, TeamImportDestination } from '../../../../window-bridge/github-imports.ts'
import type { SectionRecord } from '../../../../window-bridge/organisation.ts'

const UNNAMED = 'Imported'

/** Answers the name of the department that an agent joins. The import makes it when it is missing. */
export function createDepartmentResolver(
  destination: TeamImportDestination,
  listSections: () => SectionRecord[],
): (agent: Pick<DiscoveredAgent, 'folder'>) => string {
  const names = new Map<string, string>()
  const findOrName = (slug: string, displayName: string) => {
    const key = slug || slugifyFolder(UNNAMED)
    const name =
      names.get(key) ?? listSections().find((section) => slugifyFolder(section.name) === key)?.name ?? displayName
    names.set(key, name)
    return name
  }
  return ({ folder }) => {
    switch (destination.kind) {
      case 'existing-department':
        return listSections().find(({ id }) => id === destination.departmentId)?.name ?? destination.departmentId
      case 'create-named':
        return findOrName(slugifyFolder(destination.name), destination.name.trim() || UNNAMED)
      case 'create-from-folders': {
        const slug = slugifyFolder(folder)
        return findOrName(slug, slug ? folder : UNNAMED)
      }
    }
  }
}

/** Answers a name that nobody has: "Writer", "Writer (2)" and so on. */
export function createNamePicker(takenNames: string[]): (name: string) => string {
  const used = new Set(takenNames.map((name) => name.toLowerCase()))
  return (name) => {
    let picked = name
    for (let number = 2; used.has(picked.toLowerCase()); number++) picked = `${name} (${number})`
    used.add(picked.toLowerCase())
    return picked
  }
}

/** Letters of every script count, or all departments with a Chinese name would be one. */
function slugifyFolder(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_-]+/gu, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
}
