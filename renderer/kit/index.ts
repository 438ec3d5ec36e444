/**
 * The components from which every page is made. A page arranges them and styles nothing but the arrangement.
 *
 * Styling is plain CSS. Each component has a stylesheet of its name beside it, whose classes begin with `kit-` and
 * whose variants are data attributes. Colours are the theme's variables (`--tarvio-text-primary`); type, radii and
 * timings stand in `theme.css`, movement in `motion.ts`. A page has a stylesheet of its own for its layout and takes
 * all values from there too: it writes no colour, no duration and no `data-` mark of the overlay by hand. Where a
 * page needs a look that a component lacks, the component gets a variant.
 */

// Around a page, and its visible parts

export { focusHome, whenLeft } from './focus.ts'
export { PageRoot } from './page-root.tsx'
export { PanelPage } from './panel-page.tsx'
export { PopoverLayerContext, PopoverLayerProvider, usePopoverLayer } from './popover-layer.tsx'
export { ScrollArea, scrollByKeyboard } from './scroll-area.tsx'
export { SidePanel } from './side-panel.tsx'
export { Still } from './still.tsx'
export { Surface } from './surface.tsx'

// Controls

export { Button, type ButtonProps } from './button.tsx'
export { Checkbox } from './checkbox.tsx'
export { ChoiceField } from './choice-field.tsx'
export { ClosableTabs } from './closable-tabs.tsx'
export { CopyButton } from './copy-button.tsx'
export { DecisionButtons } from './decision-buttons.tsx'
export { DropZone } from './drop-zone.tsx'
export { Field } from './field.tsx'
export { FieldGroup } from './field-group.tsx'
export { FilterStrip } from './filter-strip.tsx'
export { IconButton, type IconButtonProps } from './icon-button.tsx'
export { NumberField } from './number-field.tsx'
export { PageNumbers } from './page-numbers.tsx'
export { abovePicker, PickerButton } from './picker-button.tsx'
export { SearchField } from './search-field.tsx'
export { SecretField } from './secret-field.tsx'
export { SelectField } from './select-field.tsx'
export { Slider } from './slider.tsx'
export { Switch } from './switch.tsx'
export { SwitchTrack } from './switch-track.tsx'
export { Tabs } from './tabs.tsx'
export { TextArea } from './text-area.tsx'

// What opens over the page

export { beyondScreen } from './beyond-screen.ts'
export { ConfirmDialog } from './confirm-dialog.tsx'
export { Drawer } from './drawer.tsx'
export { Flyout } from './flyout.tsx'
export { Menu } from './menu.tsx'
export { MenuDivider } from './menu-divider.tsx'
export { MenuGroup } from './menu-group.tsx'
export { MenuRow, type MenuRowProps } from './menu-row.tsx'
export { Modal } from './modal.tsx'
export { menuKeys, moveFocus, tabKeys } from './move-focus.ts'
export { useOpenThing, usePageFrame } from './page-frame.ts'
export type { Place } from './place-pop-up.ts'
export { Popover } from './popover.tsx'
export { useHour } from './use-hour.ts'
export { usePopUp } from './use-pop-up.ts'
export { useReadingTime } from './use-reading-time.ts'
export { useRequest } from './use-request.ts'

// What tells something

export { Badge } from './badge.tsx'
export { Banner } from './banner.tsx'
export { BriefToast } from './brief-toast.tsx'
export { EmptyState } from './empty-state.tsx'
export { Loading } from './loading.tsx'
export { Note } from './note.tsx'
export { Progress } from './progress.tsx'
export { Spinner } from './spinner.tsx'
export { StatusDot } from './status-dot.tsx'
export { Toast } from './toast.tsx'
export { Toasts } from './toasts.tsx'

// Content

export { Avatar } from './avatar.tsx'
export { Card } from './card.tsx'
export { CardGrid } from './card-grid.tsx'
export { Chip } from './chip.tsx'
export { ConnectionCard } from './connection-card.tsx'
export { Fold, FoldBody } from './fold.tsx'
export { ListRow } from './list-row.tsx'
export { LivePicture } from './live-picture.tsx'
export { Logo } from './logo.tsx'
export { LogoOrLetter } from './logo-or-letter.tsx'
export { ImageCard } from './markdown/image-card.tsx'
export { Link } from './markdown/link.tsx'
export { Markdown, type MarkdownElements } from './markdown/markdown.tsx'
export { MarkdownAhead } from './markdown/markdown-ahead.tsx'
export { repairBothForms, repairModelText } from './markdown/repair-model-text.ts'
export { OnFailure } from './on-failure.tsx'
export { OneLine, tellCoveredTexts } from './one-line.tsx'
export { SectionHeading } from './section-heading.tsx'
export { SettingsRow } from './settings-row.tsx'
export { StepHeading } from './step-heading.tsx'
export { ToolCard } from './tool-card.tsx'
export { ToolIcon } from './tool-icon.tsx'
export { TreeRow } from './tree-row.tsx'
export { ZoomLayer } from './zoom-layer.tsx'

// Glyphs, movement and what lies above what

export type { IconDrawing } from './icons.ts'
export * as icons from './icons.ts'
export { levels } from './levels.ts'
export { LineDrawing } from './line-drawing.tsx'
export * as appearances from './motion.ts'
