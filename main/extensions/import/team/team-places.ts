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
  const findBySlug = (text: string) => {
    const slug = slugifyFolder(text)
    const key = slug || slugifyFolder(UNNAMED)
    const name =
      names.get(key) ??
      listSections().find((section) => slugifyFolder(section.name) === key)?.name ??
      (slug ? text.trim() : UNNAMED)
    names.set(key, name)
    return name
  }
  return ({ folder }) => {
    switch (destination.kind) {
      case 'existing-department':
        return listSections().find(({ id }) => id === destination.departmentId)?.name ?? destination.departmentId
      case 'create-named':
        return findBySlug(destination.name)
      case 'create-from-folders':
        return findBySlug(folder)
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

function slugifyFolder(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
}
