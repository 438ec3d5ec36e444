/** The editor of the office scene: the dashboard's side bar drives it, and the Office page writes down what it answers. */
import { create } from 'zustand'

export type EditorTab = 'props' | 'world' | 'citizens' | 'behavior'

/** The scene may tell more of each item; `src` is the address of its picture. */
export type EditorInventory = {
  props: { id: string; src?: string }[]
  tiles: { id: string; src?: string }[]
  citizens: { id: string; name: string; state?: string; position?: string; type?: string; src?: string }[]
  behavior: { anchorName: string; pieceId?: string; anchorType?: string }[]
}

export type EditorSelection = {
  activeTab: EditorTab
  propIds: string[]
  tileId: string | null
  citizenId: string | null
  anchor: { pieceId: string; anchorName: string } | null
}

type Editor = {
  editing: boolean
  activeTab: EditorTab
  inventory: EditorInventory
  selection: EditorSelection
}
type Setters = { [Field in keyof Editor as `set${Capitalize<Field>}`]: (value: Editor[Field]) => void }

export const NOTHING_SELECTED: EditorSelection = {
  activeTab: 'props',
  propIds: [],
  tileId: null,
  citizenId: null,
  anchor: null,
}

export function createEditorStore() {
  return create<Editor & Setters>((set) => ({
    editing: false,
    activeTab: 'props',
    inventory: { props: [], tiles: [], citizens: [], behavior: [] },
    selection: NOTHING_SELECTED,
    setEditing: (editing) => set({ editing }),
    setActiveTab: (activeTab) => set({ activeTab }),
    setInventory: (inventory) => set({ inventory }),
    setSelection: (selection) => set({ selection }),
  }))
}
