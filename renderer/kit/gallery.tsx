/**
 * Every component in every state, in both themes side by side. Only for development: start vite and open
 * `/?window=kit-gallery`. Whoever adds or changes a component shows it here and looks at it.
 */
import { AnimatePresence } from 'motion/react'
import { type ReactNode, useRef, useState } from 'react'
import { BrainIcon, ChatsIcon } from '../dashboard/rail-icons.tsx'
import tarvioLogo from '../onboarding/pictures/tarvio-logo-large.png'
import { darkColors, lightColors } from '../state/design-tokens.ts'
import { cssVariables } from '../state/theme-store.ts'
import {
  Avatar,
  abovePicker,
  Badge,
  Banner,
  BriefToast,
  Button,
  Card,
  CardGrid,
  Checkbox,
  Chip,
  ChoiceField,
  ClosableTabs,
  ConfirmDialog,
  ConnectionCard,
  CopyButton,
  DecisionButtons,
  Drawer,
  DropZone,
  EmptyState,
  Field,
  FieldGroup,
  FilterStrip,
  Flyout,
  Fold,
  IconButton,
  icons,
  ListRow,
  LivePicture,
  Loading,
  Logo,
  LogoOrLetter,
  Markdown,
  Menu,
  MenuDivider,
  MenuGroup,
  MenuRow,
  Modal,
  Note,
  NumberField,
  OneLine,
  PageNumbers,
  PageRoot,
  PanelPage,
  PickerButton,
  Popover,
  Progress,
  SearchField,
  SecretField,
  SectionHeading,
  SelectField,
  SettingsRow,
  SidePanel,
  Slider,
  Spinner,
  StatusDot,
  StepHeading,
  Surface,
  Switch,
  SwitchTrack,
  Tabs,
  TextArea,
  Toast,
  Toasts,
  ToolCard,
  ToolIcon,
  TreeRow,
  usePopUp,
  ZoomLayer,
} from './index.ts'
import { TOOL_DRAWINGS } from './tool-drawings.ts'
import './gallery.css'

/**
 * Goes wherever a text may have to be cut or wrapped: titles, labels, details, a dialog's
 * headline. In several lists it also serves as the React key or id, so it should stand only once
 * in each of them.
 */
const longName = 'A name that somebody made far too long for the place in which it has to stand, and then some'

/**
 * FilterStrip takes each name as value and as React key, so no name may occur twice. TabStrips
 * starts with Research chosen, which therefore has to remain in the list.
 */
const CATEGORIES = ['All', 'Productivity', 'Sales', 'Marketing', 'Engineering', 'Operations', 'Support', 'Research']

/**
 * Rows for the long menu in PopUps. The numbers make the titles distinct, which they must be as
 * React keys: index 0 gives Session 1, index 2 gives the long name in place of Session 3, index 29
 * gives Session 30. To fit into the menu's 360 px without scrolling, the thirty rows could be no
 * more than 12 px high each.
 */
const sessions = Array.from({ length: 30 }, (_, index) => (index === 2 ? longName : `Session ${index + 1}`))
/**
 * Paragraphs for the long dialog, enough to see how it behaves when its content is higher than the
 * window. Each line is its own React key, and the number is all that tells one from another.
 */
const lines = Array.from({ length: 40 }, (_, index) => `Line ${index + 1} of a text that is longer than the window.`)

/**
 * Mounts the whole set of sections once for each theme. All state sits in the sections, so the two
 * columns are independent: a dialog opened in the dark one leaves the light one as it is. The
 * colours go on the outer div as inline style, and whatever stands inside inherits them from
 * there. A new section has to be added to this list to be seen, and then it appears in both
 * themes.
 */
export function KitGallery() {
  return (
    <div className="gallery">
      {(['dark', 'light'] as const).map((theme) => (
        <div key={theme} className={theme} style={cssVariables(theme === 'dark' ? darkColors : lightColors)}>
          <PageRoot>
            <main aria-label={theme}>
              <Buttons />
              <IconButtons />
              <Choices />
              <Fields />
              <TabStrips />
              <PopUps />
              <Dialogs />
              <Notices />
              <Lists />
              <Connections />
              <Tools />
              <Waiting />
              <Small />
              <Surfaces />
              <RailIcons />
              <Type />
              <Texts />
            </main>
          </PageRoot>
        </div>
      ))}
    </div>
  )
}

/**
 * The frame that the sections below share. The title names the kit components on show, so somebody
 * who looks for one can search the page for its name; keep it in step when a component is added to
 * a section or moves to another.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <SectionHeading title={title} />
      {children}
    </section>
  )
}

/**
 * Rows may be nested: IconButtons puts one small row for each place into a larger one, which keeps
 * the three states of a place together.
 */
const Row = ({ children }: { children: ReactNode }) => <div className="gallery-row">{children}</div>

/**
 * Shows a rail and a side panel without the dashboard around them. The rail mixes drawings of the
 * kit with two that belong to the dashboard, since IconButton takes either. The entry at index 1,
 * the office, is the active one. The index can serve as key because the list is fixed; entries
 * that could be sorted or removed would need a key of their own.
 */
function RailIcons() {
  // Starts open, so the panel is visible without a click. Closing it from inside sets this to
  // false, and the button below is then the way to bring it back. The panel is rendered
  // conditionally inside AnimatePresence, which keeps it in the page until its exit animation is
  // over; a condition placed around AnimatePresence would cut that short.
  const [open, setOpen] = useState(true)
  return (
    <Section title="PanelPage with a rail of the dashboard, SidePanel">
      <Surface look="panel">
        <PanelPage label="Dashboard">
          {[icons.tiles, icons.office, icons.network, icons.people, ChatsIcon, icons.chrome, icons.mail, BrainIcon].map(
            (icon, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the icons never move.
              <IconButton key={index} place="rail" icon={icon} label="A page" active={index === 1} />
            ),
          )}
        </PanelPage>
      </Surface>
      <div className="gallery-side-panel">
        <AnimatePresence>
          {open && (
            <SidePanel
              title={longName}
              detail="3 findings"
              picture={<StatusDot state="complete" />}
              actions={<Button size="small">Refresh</Button>}
              onClose={() => setOpen(false)}
              closeLabel="Close panel"
              footer="Looked through in 12 ms."
            >
              <ListRow title="Timetable" detail="updated yesterday" onOpen={() => {}} />
            </SidePanel>
          )}
        </AnimatePresence>
      </div>
      <Button onClick={() => setOpen(!open)}>Side panel</Button>
    </Section>
  )
}

/**
 * The first row has the kinds of button as they are when they can be pressed, the second has
 * disabled ones, the other sizes and CopyButton with and without a label. DecisionButtons gets the
 * same four choices in each of its three states, so that a difference between the groups comes
 * from the state alone. Two of the choices have an icon and two have none, which shows whether the
 * labels still line up.
 */
function Buttons() {
  // Connect turns this on and Cancel turns it off; no timer ends it, so the busy look can be
  // studied for as long as needed. The button's busy prop receives either false or the text to
  // show: true && 'Connecting…' gives the text, false && 'Connecting…' gives false.
  const [busy, setBusy] = useState(false)
  return (
    <Section title="Button, DecisionButtons, CopyButton">
      <Row>
        <Button kind="primary" busy={busy && 'Connecting…'} onClick={() => setBusy(true)}>
          Connect
        </Button>
        <Button onClick={() => setBusy(false)}>Cancel</Button>
        <Button kind="accent">Interrupt</Button>
        <Button kind="danger" icon={icons.remove}>
          Delete
        </Button>
        <Button kind="destroy">Delete for good</Button>
        <Button kind="success" icon={icons.check}>
          Saved
        </Button>
        <Button kind="text">Skip for now</Button>
        <Button kind="offer">Install</Button>
        <Button kind="quiet" icon={icons.like}>
          1.3k
        </Button>
        <Button kind="quiet-danger" icon={icons.remove}>
          Delete
        </Button>
      </Row>
      <Row>
        <Button kind="primary" disabled>
          Connect
        </Button>
        <Button disabled>Cancel</Button>
        <Button kind="accent" disabled>
          Interrupt
        </Button>
        <Button kind="primary" size="large">
          Log in
        </Button>
        <Button size="large">Reconnect</Button>
        <Button size="small" kind="accent" icon={icons.stop}>
          Interrupt
        </Button>
        <CopyButton text="text" label="Copy JSON" />
        <CopyButton text="text" />
      </Row>
      <Button kind="onboarding">
        Continue <icons.onward size={16} weight="bold" />
      </Button>
      <Button kind="onboarding" disabled>
        Continue <icons.onward size={16} weight="bold" />
      </Button>
      {(['open', 'busy', 'answered'] as const).map((state) => (
        <DecisionButtons
          key={state}
          state={state}
          onChoose={() => {}}
          choices={[
            { id: 'allow', label: 'Allow', tone: 'allow', icon: icons.check },
            { id: 'always', label: 'Always allow', tone: 'allow' },
            { id: 'deny', label: 'Deny', tone: 'deny', icon: icons.close },
            { id: 'skip', label: 'Skip', tone: 'neutral' },
          ]}
        >
          <Badge>+2 more</Badge>
        </DecisionButtons>
      ))}
    </Section>
  )
}

/**
 * Five places with three states each make fifteen buttons: ordinary, active and disabled. The four
 * after them add tones and icon weights, which are shown only in the places named there, not in
 * every combination. The list is marked as const because place takes fixed names; without it
 * TypeScript would widen the entries to string. An icon button has no visible text, so each one
 * needs a label that says what it does.
 */
function IconButtons() {
  return (
    <Section title="IconButton">
      <Row>
        {(['toolbar', 'composer', 'header', 'rail', 'row'] as const).map((place) => (
          <Row key={place}>
            <IconButton place={place} icon={icons.settings} label={`In the ${place}`} />
            <IconButton place={place} icon={icons.inbox} label="Shown now" active />
            <IconButton place={place} icon={icons.search} label="Not now" disabled />
          </Row>
        ))}
        <IconButton place="composer" icon={icons.send} weight="bold" tone="accent" label="Send" />
        <IconButton place="composer" icon={icons.stop} weight="fill" tone="accent" label="Stop" />
        <IconButton place="row" icon={icons.remove} tone="danger" label="Delete" />
        <IconButton place="row" icon={icons.star} tone="marked" weight="fill" label="Unstar" />
      </Row>
    </Section>
  )
}

/**
 * One value drives nearly all the switches and checkboxes, half of them through its opposite. So
 * both looks are on the page at any time, and a single press moves all of these controls at once,
 * which lets their transitions be compared. The two disabled controls are fixed at checked and do
 * not follow.
 */
function Choices() {
  // The controls that show the opposite ignore the value handed to onChange and flip this one
  // instead. Passing setOn to them directly would store the inverted value: pressed while on is
  // true, such a switch would report true, and nothing would change.
  const [on, setOn] = useState(true)
  // Belongs to the first slider, which goes from 0 to 1 in steps of 0.01 and so starts at 40
  // percent. The second slider has 0 as both its ends and its value. That is the edge case for
  // whoever works on Slider: a position computed as (value - min) / (max - min) would be 0 / 0,
  // which is NaN.
  const [level, setLevel] = useState(0.4)
  return (
    <Section title="Switch, Checkbox, Slider, SettingsRow">
      <SettingsRow label="Notification sounds" control={<Switch checked={on} onChange={setOn} />} />
      <SettingsRow
        label="Hide the window from screen captures"
        description="Others then see what lies behind it when you share your screen."
        control={<Switch checked={!on} onChange={() => setOn(!on)} />}
      />
      <SettingsRow label="Not available here" control={<Switch checked disabled onChange={setOn} />} />
      <Row>
        <Checkbox checked={on} onChange={setOn} label="Mara" />
        <Checkbox checked={!on} onChange={() => setOn(!on)} label="Research" />
        <Checkbox checked={on} onChange={setOn} shape="round" aria-label="Round" />
        <Checkbox checked={!on} onChange={() => setOn(!on)} shape="round" aria-label="Round too" />
        <Checkbox checked disabled onChange={setOn} label="Fixed" />
        <SwitchTrack kind="menu" on={on} />
        <SwitchTrack kind="menu" on={!on} />
        <SwitchTrack kind="permission" on={on} />
        <SwitchTrack kind="permission" on={!on} />
      </Row>
      <Slider label="Least quality" min={0} max={1} step={0.01} value={level} onChange={setLevel} />
      <Slider label="Nothing to choose from" min={0} max={0} value={0} onChange={setLevel} />
    </Section>
  )
}

/**
 * Two sorts of field stand here side by side. Name, token, folder, the selects and the text areas
 * keep their own text, at most with a defaultValue to start from. ChoiceField, NumberField and
 * SearchField show only what the state below gives them, so without their onChange they could not
 * move. Error, hint and disabled are each shown on a field that also has a label, since the frame
 * has to place them together.
 */
function Fields() {
  // Has two writers: typing in the search field, and a drop on the DropZone, which puts the name
  // of the first file here. That makes the result of a drop visible without a display of its own.
  // A drop need not contain files, hence the optional access to the first one.
  const [query, setQuery] = useState('calendar')
  // Has to equal the value of one of the choices, brief or full, and not its label. The type is
  // plain string, so the compiler does not notice a misspelt start value.
  const [style, setStyle] = useState('brief')
  // Starts inside the bounds of 1 and 59 that the field is given. The number field stands in the
  // middle of a sentence, so its own label is there to name it, while FieldGroup names the whole.
  const [minutes, setMinutes] = useState(5)
  return (
    <Section title="Field, SecretField, TextArea, FieldGroup, NumberField, SelectField, ChoiceField, SearchField, DropZone">
      <Field label="Name" placeholder="e.g. general" />
      <SecretField label="Bot token" defaultValue="secret" error="The service refused this token." />
      <Field label="Folder" disabled defaultValue="/home/mara" hint="Set by your organisation." />
      <SelectField label="Repeat">
        <option>Every day</option>
        <option>Every week</option>
      </SelectField>
      <Row>
        Show
        <SelectField look="bar" label="Rows">
          <option>10</option>
          <option>100</option>
        </SelectField>
        rows
      </Row>
      <ChoiceField
        label="Answers"
        choices={[
          { value: 'brief', label: 'Brief' },
          { value: 'full', label: 'In full' },
        ]}
        value={style}
        onChange={setStyle}
        hint="Applies to new chats."
      />
      <TextArea label="Instructions" placeholder="What should it know?" />
      <TextArea label="Prompt" bar={<PickerButton picture={<icons.folder size={14} />} label="site" />} />
      <FieldGroup label="Interval">
        Every <NumberField label="Minutes" min={1} max={59} value={minutes} onChange={setMinutes} /> minutes
      </FieldGroup>
      <SearchField value={query} onChange={setQuery} placeholder="Search connectors" />
      <DropZone onDropped={({ files }) => setQuery(files[0]?.name ?? '')}>
        <Button icon={icons.attach}>Attach file</Button>
      </DropZone>
    </Section>
  )
}

/**
 * Three strips with three sorts of choice: a fixed set of views, a row of filters that may be too
 * long for its place, and tabs that the user can add and close. Each is controlled from here, so a
 * strip marks another entry only after its state has changed.
 */
function TabStrips() {
  // The type is spelt out because TypeScript would infer plain string from 'inbox' alone. With the
  // union, a value that is none of the three is an error at compile time.
  const [view, setView] = useState<'inbox' | 'sent' | 'archive'>('inbox')
  // Both looks of FilterStrip share this, so a press in one also marks the same name in the other.
  // Research is the last of the eight names: where the column is narrow, the chosen filter starts
  // out of sight and the strip has to be scrolled to reach it.
  const [category, setCategory] = useState('Research')
  // The title of a chat doubles as the id of its tab, which is what onSelect and onClose hand
  // back. The dot and the unread mark go by position, not by chat. At first index 1 is the trip
  // and index 3 the parser; once New Tab is closed, the long title moves up to index 1 and takes
  // the dot.
  const [chats, setChats] = useState(['New Tab', 'Plan the trip', longName, 'Refactor the parser', 'Untitled'])
  // Starts at the second tab, the one with the pulsing dot, so an active tab with a glyph is seen
  // at once while the unread mark sits on a tab that is not active.
  const [chat, setChat] = useState('Plan the trip')
  return (
    <Section title="Tabs, ClosableTabs, FilterStrip">
      <Tabs
        label="View"
        value={view}
        onChange={setView}
        options={[
          { value: 'inbox', label: 'Inbox', icon: icons.inbox },
          { value: 'sent', label: 'Sent', icon: icons.send },
          { value: 'archive', label: 'Archive', icon: icons.archive },
        ]}
      />
      {(['lines', 'pills'] as const).map((look) => (
        <FilterStrip
          key={look}
          look={look}
          label="Categories"
          value={category}
          onChange={setCategory}
          options={CATEGORIES.map((name) => ({ value: name, label: name }))}
        />
      ))}
      <Row>
        <ClosableTabs
          label="Chats"
          tabs={chats.map((title, index) => ({
            id: title,
            title,
            unread: index === 3,
            glyph: index === 1 && <StatusDot state="active" size={5} pulsing />,
          }))}
          activeId={chat}
          onSelect={setChat}
          onClose={(closed) => setChats(chats.filter((title) => title !== closed))}
        />
        <IconButton
          place="header"
          icon={icons.add}
          label="New tab"
          onClick={() => setChats([...chats, `Chat ${chats.length}`])}
        />
      </Row>
    </Section>
  )
}

/**
 * Each call of usePopUp gives two sets of props that belong together: trigger goes on the button,
 * popUp on the menu or popover it opens. Mixing the halves of two calls would make a button open
 * the wrong one. The places differ on purpose of comparison: below and above, aligned to the
 * start, the centre and the end, with and without a shift.
 */
function PopUps() {
  // The menu with the widest range of rows: with a shortcut, switched, disabled with a reason,
  // with a second action at its end, dangerous, in a group, and a Flyout. Its handlers are mostly
  // empty, so choosing such a row shows only how the menu itself responds.
  const menu = usePopUp()
  // Only the first of the two picker buttons gets the trigger props. The second has the long name
  // and opens nothing; it is there to show how the label is cut.
  const picker = usePopUp()
  // Opens the thirty sessions under a heading, with a greatest height of 360, so it shows how
  // heading and rows share the space when the rows have to scroll.
  const long = usePopUp()
  // Asks for a dialog, unlike the other calls here, which go with Menus: this Popover holds a
  // search field, list rows and a button, none of which are menu rows. Its footer closes it by
  // calling the onClose that the popover itself was given, so both ways of closing end in the same
  // state.
  const panel = usePopUp('dialog')
  const composer = useRef<HTMLDivElement>(null)
  // The menu of the message box. Its Flyout is set to end with the menu, so the bottoms of the two
  // line up and the further menu grows upwards, which suits a menu near the lower edge of a
  // window. The Language flyout further up leaves this out and lines up its top with its row.
  const plus = usePopUp()
  // Shown by the row called Full width, which is given the state as switched and flips it when
  // chosen. Nothing on the page becomes wider.
  const [wide, setWide] = useState(false)
  // Compared with the name of each row to place the check mark. Those rows keep the menu open, so
  // the mark can be seen to move from one language to the next. Eight rows would fit into the
  // flyout's 180 px only at 22.5 px each or less, which makes this the case of a flyout that
  // scrolls.
  const [language, setLanguage] = useState('English')
  return (
    <Section title="Menu, MenuRow, MenuGroup, Flyout, Popover">
      <Row>
        <IconButton place="header" icon={icons.menu} label="Menu" {...menu.trigger} />
        <Menu {...menu.popUp} label="Menu" width={220} place={{ side: 'below', align: 'end', gap: 6 }}>
          <MenuRow icon={icons.settings} label="Settings" trailing="Ctrl ," onChoose={() => {}} />
          <MenuRow icon={icons.screen} label="Full width" switched={wide} onChoose={() => setWide(!wide)} />
          <Flyout icon={icons.language} label="Language" width={200} maxHeight={180}>
            {['English', 'Français', 'Deutsch', 'Italiano', 'Português', 'Español', '日本語', '한국어'].map((name) => (
              <MenuRow
                key={name}
                label={name}
                checked={name === language}
                keepsOpen
                onChoose={() => setLanguage(name)}
              />
            ))}
          </Flyout>
          <MenuRow icon={icons.help} label="Help" disabledBecause="There is no network" onChoose={() => {}} />
          <MenuGroup label="Connected">
            <MenuRow
              icon={icons.mail}
              label="Mail"
              action={{ icon: icons.close, label: 'Disconnect Mail', onChoose: () => {} }}
              onChoose={() => {}}
            />
          </MenuGroup>
          <MenuDivider />
          <MenuRow icon={icons.signOut} label="Sign out" danger onChoose={() => {}} />
        </Menu>

        <PickerButton {...picker.trigger} picture={<icons.folder size={14} />} label="site" />
        <PickerButton picture={<icons.folder size={14} />} label={longName} />
        <Menu {...picker.popUp} label="Folder" place={abovePicker}>
          <MenuRow icon={icons.folder} label="site" checked onChoose={() => {}} />
          <MenuRow icon={icons.folder} label="notes" onChoose={() => {}} />
        </Menu>

        <Button {...long.trigger}>Long menu</Button>
        <Menu
          {...long.popUp}
          label="Models"
          width={240}
          maxHeight={360}
          heading="Recent sessions"
          place={{ side: 'above', align: 'start', gap: 8, shift: -8 }}
        >
          {sessions.map((title) => (
            <MenuRow key={title} label={title} hint="2h ago · site" onChoose={() => {}} />
          ))}
        </Menu>

        <Button {...panel.trigger}>Panel</Button>
        <Popover
          {...panel.popUp}
          label="Tabs"
          width={280}
          maxHeight={440}
          heading="Tabs"
          footer={<Button onClick={panel.popUp.onClose}>Done</Button>}
          place={{ side: 'above', align: 'center', gap: 10 }}
        >
          <SearchField value="" onChange={() => {}} placeholder="Search tabs" />
          <ListRow picture={<icons.file size={16} />} title="Timetable" detail="example.org" onOpen={() => {}} />
          <ListRow picture={<icons.file size={16} />} title={longName} detail="example.org" onOpen={() => {}} />
        </Popover>
      </Row>
      <Surface look="pill" ref={composer}>
        <div className="gallery-composer">
          <IconButton place="composer" icon={icons.add} label="Add" {...plus.trigger} />
          <textarea rows={1} placeholder="Message..." aria-label="Message" />
          <IconButton place="composer" icon={icons.microphone} label="Voice input" />
          <IconButton place="composer" icon={icons.send} weight="bold" tone="accent" label="Send" />
        </div>
      </Surface>
      <Menu {...plus.popUp} label="Add" width={224} place={{ side: 'above', align: 'start', gap: 8 }}>
        <MenuRow icon={icons.attach} label="Attach files" onChoose={() => {}} />
        <MenuRow icon={icons.screen} label="See my screen" onChoose={() => {}} />
        <MenuDivider />
        <Flyout icon={icons.skills} label="Skills" width={260} maxHeight={320} endsWithMenu>
          <MenuRow label="No skills installed" disabledBecause="Install one first" onChoose={() => {}} />
          <MenuDivider />
          <MenuRow icon={icons.skills} label="Manage Skills" onChoose={() => {}} />
        </Flyout>
      </Menu>
    </Section>
  )
}

/**
 * Modal, ConfirmDialog and Drawer stay mounted here and are told through open whether to show.
 * They differ in what ends them: the first two dialogs react to Escape and to a click on the
 * backdrop, while the approval question is given no handler for Escape, does not take the focus
 * and has its own level. Whoever changes Modal should try these cases one after the other.
 */
function Dialogs() {
  // One value for all five, so at most one is open, and null stands for none. The text on a button
  // is the very string its dialog compares with: pressing Drawer stores Drawer, and only the last
  // comparison holds. As the type is plain string, renaming one side alone compiles, but then the
  // button opens nothing.
  const [open, setOpen] = useState<string | null>(null)
  // Its button and menu stand inside a Modal. That is the case to look at after a change to
  // stacking, focus or closing, because the menu has to appear over a dialog that is itself over
  // the page.
  const more = usePopUp()
  // Serves as the answer to everything that ends a dialog, from Cancel to the confirmation.
  // DecisionButtons may hand it the id of the choice; it takes no parameter, so allowing and
  // denying do the same here.
  const close = () => setOpen(null)
  return (
    <Section title="Modal, ConfirmDialog, Drawer">
      <Row>
        {['Dialog', 'Long dialog', 'Question', 'Confirmation', 'Drawer'].map((kind) => (
          <Button key={kind} onClick={() => setOpen(kind)}>
            {kind}
          </Button>
        ))}
      </Row>
      <Modal
        open={open === 'Dialog'}
        backdrop="blur"
        onBackdropClick={close}
        onEscape={close}
        title="Connect your bot"
        subtitle="It answers from your phone, with all its tools."
        footer={
          <>
            <Button onClick={close}>Cancel</Button>
            <Button kind="primary">Connect</Button>
          </>
        }
      >
        <div className="gallery-stack">
          <SecretField label="Bot token" placeholder="123456:ABC…" autoFocus />
          <Button {...more.trigger}>More</Button>
          <Menu {...more.popUp} label="More" place={{ side: 'below', align: 'start', gap: 4 }}>
            <MenuRow label="A menu above its dialog" onChoose={() => {}} />
          </Menu>
        </div>
      </Modal>
      <Modal open={open === 'Long dialog'} backdrop="dim" onBackdropClick={close} onEscape={close} title={longName}>
        {lines.map((line) => (
          <p key={line}>{line}</p>
        ))}
      </Modal>
      <Modal
        open={open === 'Question'}
        level="toolApproval"
        takesFocus={false}
        width={400}
        tone="permission"
        icon={<icons.permission size={18} />}
        title="Approval Required"
        subtitle="Research Bot wants to run a command"
        onBackdropClick={close}
        footer={
          <DecisionButtons
            onChoose={close}
            choices={[
              { id: 'deny', label: 'Deny', tone: 'deny', icon: icons.close },
              { id: 'approve', label: 'Approve', tone: 'allow', icon: icons.check },
            ]}
          />
        }
      >
        <code className="gallery-code">rm -r build</code>
      </Modal>
      <ConfirmDialog
        open={open === 'Confirmation'}
        title="Remove this bot?"
        verb="Remove"
        onConfirm={close}
        onCancel={close}
      >
        It forgets all its conversations.
      </ConfirmDialog>
      <Drawer
        open={open === 'Drawer'}
        onClose={close}
        picture={<Avatar of="agent" size={36} initials="RB" />}
        title={longName}
        subtitle={
          <>
            <StatusDot state="complete" size={5} /> Healthy · Research
          </>
        }
        actions={<IconButton place="row" icon={icons.mail} label="Message agent" />}
      >
        <SectionHeading title="Deliveries" />
        <EmptyState icon={icons.inbox} title="Nothing new" />
      </Drawer>
    </Section>
  )
}

/**
 * The three Toasts containers are always rendered, each at its own place, and only what is inside
 * them comes and goes. The buttons at the top set the state; the last two banners and the notes
 * depend on none of it and stay where they are.
 */
function Notices() {
  // Grows at the end, so a new toast follows the ones already there. Closing one builds a new list
  // without its title and leaves the others in their order.
  const [toasts, setToasts] = useState<string[]>([])
  // The toast that asks gets no onClose, so an answer is expected: Later takes it away, as does
  // the button that brought it. Restart now has no handler, and the toast remains after it is
  // pressed.
  const [asks, setAsks] = useState(false)
  // Nothing in this section resets it after a while; it turns false only when the button is
  // pressed a second time.
  const [brief, setBrief] = useState(false)
  // Applies to the first banner only, which starts visible. AnimatePresence is around the
  // condition, so the banner can finish its exit animation before it leaves the page.
  const [banner, setBanner] = useState(true)
  return (
    <Section title="Toast, Banner, Note">
      <Row>
        <Button onClick={() => setToasts([...toasts, `Agent ${toasts.length + 1}`])}>Toast</Button>
        <Button onClick={() => setAsks(!asks)}>Toast that asks</Button>
        <Button onClick={() => setBrief(!brief)}>Brief toast</Button>
        <Button onClick={() => setBanner(!banner)}>Banner</Button>
      </Row>
      <Toasts at="top-right">
        {toasts.map((title) => (
          <Toast
            key={title}
            icon={<icons.check size={14} weight="bold" />}
            title={title}
            outcome="Done"
            onClose={() => setToasts(toasts.filter((other) => other !== title))}
          >
            The report is ready. It names three risks and what each would cost.
          </Toast>
        ))}
      </Toasts>
      <Toasts at="bottom-right">
        {asks && (
          <Toast
            key="update"
            title="Update ready"
            actions={
              <>
                <Button onClick={() => setAsks(false)}>Later</Button>
                <Button kind="primary">Restart now</Button>
              </>
            }
          >
            Tarvio 1.2.0 is ready to install. Restart to switch to the new version.
          </Toast>
        )}
      </Toasts>
      <Toasts at="bottom-center">{brief && <BriefToast key="moved">Moved to Research</BriefToast>}</Toasts>
      <AnimatePresence>
        {banner && (
          <Banner
            tone="neutral"
            mark={<StatusDot state="running" pulsing />}
            title="Claude Code is using your Mac · Sort the photos by year"
            action={<Button>Cancel</Button>}
          />
        )}
      </AnimatePresence>
      <Banner
        tone="warning"
        mark={<icons.warning size={16} />}
        title="Tarvio needs Accessibility"
        detail="Missing: Accessibility, Screen Recording"
        action={<Button>Open System Settings</Button>}
      />
      <Banner tone="error" mark={<icons.failed size={16} />} title={longName} detail={longName} />
      <Note>Models can be added later.</Note>
      <Note tone="caution" onDismiss={() => {}}>
        Attached content may use a large portion of context window.
      </Note>
      <Note tone="warn">Could not save onboarding step</Note>
    </Section>
  )
}

/**
 * Rows, tree and cards appear here in pairs of cases: with something to open and without, chosen
 * and not, with a short name and with one that is too long. The ones without onOpen matter as much
 * as the others, since a row that only tells should not look or act like a button.
 */
function Lists() {
  // Holds the name of the selected row, which is the same string that serves as its title and key.
  // Opening another row moves the selection, as only one name can match.
  const [open, setOpen] = useState('Mara')
  // Begins in the middle of the ten pages, so there are pages to go to on both sides. Paging to 1
  // or 10 shows the two ends.
  const [page, setPage] = useState(5)
  // Holds a single name, so expanding Letters folds Calendar in the same step, and the grid is
  // seen making room. Maps is dimmed and Notes is busy whichever card is expanded, so those looks
  // can be combined with the expanded one by opening these two.
  const [card, setCard] = useState('Calendar')
  // One fragment used in four rows: three of the list and one of the tree. That is allowed because
  // a React element is only a description; every place that renders it gets buttons of its own.
  // They have no handlers, so what can be tried here is how they look and whether pressing them
  // also opens the row behind them.
  const actions = (
    <>
      <IconButton place="row" icon={icons.edit} label="Rename" />
      <IconButton place="row" icon={icons.remove} tone="danger" label="Delete" />
    </>
  )
  // Tree rows come as a flat list: depth alone says how far in a row belongs, so letters at depth
  // 1 appears as part of notes at depth 0 because it follows it. The folders pass isOpen, even
  // when it is false, and the files leave it out. The row for plan.txt has a nameField, the state
  // in which a file is being renamed.
  return (
    <Section title="ListRow, TreeRow, Card, CardGrid, PageNumbers, EmptyState">
      <div>
        {['Mara', 'Research Bot', longName].map((name) => (
          <ListRow
            key={name}
            picture={<Avatar of="agent" size={24} initials={name.slice(0, 2).toUpperCase()} />}
            title={name}
            detail="Unassigned"
            trailing="5m ago"
            actions={actions}
            selected={name === open}
            onOpen={() => setOpen(name)}
          />
        ))}
        <ListRow picture={<icons.channel size={14} />} title="general" trailing={<Badge>3</Badge>} onOpen={() => {}} />
        <ListRow picture={<icons.channel size={14} />} title="A row that only tells" trailing="12" />
      </div>
      <div>
        <TreeRow depth={0} icon={icons.folder} name="notes" isOpen selected onClick={() => {}} />
        <TreeRow depth={1} icon={icons.folder} name="letters" isOpen={false} onClick={() => {}} />
        <TreeRow
          depth={1}
          icon={icons.textFile}
          name={longName}
          trailing="12.3 KB"
          actions={actions}
          onClick={() => {}}
        />
        <TreeRow depth={1} icon={icons.file} name=".env" faint trailing="12 B" onClick={() => {}} />
        <TreeRow
          depth={1}
          icon={icons.file}
          name="plan.txt"
          nameField={<input className="kit-input" aria-label="Name" defaultValue="plan.txt" />}
          onClick={() => {}}
        />
      </div>
      <CardGrid>
        {['Calendar', 'Letters', 'Maps', 'Notes'].map((name) => (
          <Card
            key={name}
            label={name}
            expanded={name === card}
            dimmed={name === 'Maps'}
            busy={name === 'Notes'}
            onOpen={() => setCard(name === card ? '' : name)}
          >
            <strong>{name}</strong>
            {name === card && <p>It shows more, and the others make room.</p>}
          </Card>
        ))}
      </CardGrid>
      <div className="gallery-cards">
        <Card label="Open Calendar" onOpen={() => {}}>
          <strong>Calendar</strong>
          <p>Reads and writes your appointments.</p>
          <Button kind="accent">Connect</Button>
        </Card>
        <Card>
          <strong>Notes</strong>
          <p>A card that does not open.</p>
        </Card>
        <Card label="Research" selected onOpen={() => {}}>
          <strong>Research</strong>
          <p>The one that is chosen.</p>
        </Card>
      </div>
      <PageNumbers page={page} pageCount={10} onChange={setPage} />
      <EmptyState
        icon={icons.inbox}
        title="No deliveries yet"
        hint="What your agents finish appears here."
        action={<Button>Ask an agent</Button>}
      />
      <EmptyState
        failed
        icon={icons.failed}
        title="The list could not be fetched: there is no network"
        action={<Button icon={icons.retry}>Retry</Button>}
      />
    </Section>
  )
}

/**
 * The two cards differ in which optional parts they fill: the first has a second name and a
 * caption, the second has text as children and a dot on its logo. Comparing them shows whether the
 * card keeps its shape when a part is left out.
 */
function Connections() {
  // The state is a dot followed by words, put together by the caller, so ConnectionCard does not
  // know what the words mean. Dot and text have to be kept in agreement where they are written.
  // The dot on the logo is set apart from the one beside the text: here the first says failed and
  // the second unknown.
  return (
    <Section title="ConnectionCard">
      <ConnectionCard
        logo={<icons.terminal size={22} />}
        title="Claude"
        sub="Claude Code"
        state={
          <>
            <StatusDot state="complete" /> Connected
          </>
        }
        caption="Uses your Claude plan or Console quota."
        action={<Button size="large">Reconnect</Button>}
      />
      <ConnectionCard
        logo={
          <>
            <icons.mail size={22} /> <StatusDot state="failed" size={8} onPicture />
          </>
        }
        title="Telegram"
        state={
          <>
            <StatusDot state="unknown" /> Bot offline
          </>
        }
        action={
          <Button size="large" kind="primary">
            Connect
          </Button>
        }
      >
        Message your Tarvio brain from Telegram.
      </ConnectionCard>
    </Section>
  )
}

/**
 * Much of this section is about pictures that are not there: a null entry, an address without an
 * image behind it and an empty list. The missing address is used on purpose, so a picture of that
 * name must not be added, or the fallback would no longer be seen.
 */
function Tools() {
  // The address of the enlarged picture, with null for none. ZoomLayer stays mounted and gets null
  // as well, so opening and closing are nothing more than a change of this value.
  const [picture, setPicture] = useState<string | null>(null)
  // The tool icons come from the keys of TOOL_DRAWINGS, so a new drawing appears here without a
  // change to the gallery; the name that nobody knows shows what an unlisted tool gets. The logos
  // try lists of increasing poverty, from one whose last entry works to one with no entries.
  // LivePicture stands in a frame of 160 by 100, once with null and once with a picture.
  return (
    <Section title="ToolCard, ToolIcon, Logo, LogoOrLetter, LivePicture, ZoomLayer">
      <ToolCard
        head={
          <>
            <icons.file size={14} />
            <OneLine>{longName}</OneLine>
            <Button kind="text">Open</Button>
          </>
        }
        footer={<span>exit 0</span>}
      />
      <Row>
        {Object.keys(TOOL_DRAWINGS).map((name) => (
          <ToolIcon key={name} name={name} size={16} />
        ))}
        <ToolIcon name="A tool that nobody knows" size={16} />
      </Row>
      <Row>
        <Logo picture={tarvioLogo} name="Tarvio" size={22} />
        <LogoOrLetter pictures={[null, '/missing.png', tarvioLogo]} name="Tarvio" size={26} />
        <LogoOrLetter pictures={['/missing.png']} name="notes" size={26} />
        <LogoOrLetter pictures={[]} name="notes" size={20} look="badge" />
        <LogoOrLetter pictures={[]} name="" size={20} />
        <LogoOrLetter pictures={[]} name="example.com" size={16} look="badge" color="#56b6c2" />
        <Button onClick={() => setPicture(tarvioLogo)}>Enlarge a picture</Button>
        <ZoomLayer picture={picture} name="Tarvio" onClose={() => setPicture(null)} />
      </Row>
      <Row>
        {([null, tarvioLogo] as const).map((address) => (
          <div key={address} style={{ width: 160, height: 100 }}>
            <LivePicture picture={address} icon={<icons.browserWindow size={32} />} fit="whole" live />
          </div>
        ))}
      </Row>
    </Section>
  )
}

/**
 * Covers waiting of known and unknown length. A Progress with a value shows a share, such as 0.4
 * for 40 percent, and the one for Search has no value because nobody can say how far it is. The
 * placeholder rows of Loading are given a count and a height, so the space can match the list that
 * will replace them.
 */
function Waiting() {
  // Belongs to the first Fold, which begins open, so its first press shows the closing. The second
  // is pinned to open={false}: Fold keeps no state of its own, and so no press can unfold it. It
  // is there for its long title.
  const [open, setOpen] = useState(true)
  // The three step headings show the three situations of a step: behind the user, the current one
  // and still to come. Active and done are separate props, so the caller has to see to it that
  // they agree.
  return (
    <Section title="Loading, Spinner, Progress, Fold, StepHeading">
      <Row>
        <Spinner size={11} />
        <Spinner size={16} />
        <Loading text="Loading agents…" />
      </Row>
      <Loading text="Loading agents…" rows={{ count: 3, height: 32 }} />
      <Loading text="Loading cards…" rows={{ count: 2, height: 60, twoLines: true }} />
      <Progress label="Download" value={0.4} />
      <Progress label="Install" value={1} failed height={2} />
      <Progress label="Search" />
      <Progress label="Time to answer" value={0.7} waiting height={2} />
      <Fold title="Advanced settings" open={open} onToggle={setOpen}>
        They change little and are seldom needed.
      </Fold>
      <Fold title={longName} open={false} onToggle={setOpen}>
        {null}
      </Fold>
      <StepHeading step={1} active={false} done>
        Sign in
      </StepHeading>
      <StepHeading step={2} active done={false}>
        Paste your address
      </StepHeading>
      <StepHeading step={3} active={false} done={false}>
        Use it
      </StepHeading>
    </Section>
  )
}

/**
 * The smallest parts, each in its full range of tones, states or sizes, since differences of a few
 * pixels only show side by side.
 */
function Small() {
  // A chip can be removed or clicked, and the examples give it one handler or the other. The state
  // names are written next to the dots because colour alone does not tell which is which. The last
  // avatar points to a picture that does not exist, while still passing initials, so it shows what
  // is left when loading fails. A new tone or state has to be added to these lists by hand.
  return (
    <Section title="Chip, Badge, StatusDot, Avatar">
      <Row>
        <Chip name="report.pdf" picture={<icons.file size={12} />} onRemove={() => {}} />
        <Chip name={longName} onRemove={() => {}} />
        <Chip name="Show all deliveries" onClick={() => {}} />
        <Badge>12</Badge>
        <Badge>+2 more</Badge>
        {(['accent', 'caution', 'success', 'error', 'refused'] as const).map((tone) => (
          <Badge key={tone} tone={tone}>
            {tone}
          </Badge>
        ))}
      </Row>
      <Row>
        {(['idle', 'active', 'complete', 'error', 'running', 'passing', 'unknown', 'failed'] as const).map((state) => (
          <span key={state} className="gallery-dot">
            <StatusDot state={state} size={8} /> {state}
          </span>
        ))}
      </Row>
      <Row>
        {[12, 20, 28, 40].map((size) => (
          <Avatar key={size} of="agent" size={size} initials="RB" />
        ))}
        <Avatar of="user" size={24} initials="M" />
        <Avatar of="account" size={28} initials="M" />
        <Avatar of="account" size={44} initials="M" picture="/missing.png" />
      </Row>
    </Section>
  )
}

/**
 * The looks are listed by name, each written on its own surface. The pill is absent because PopUps
 * shows it around the message box.
 */
function Surfaces() {
  // Busy and ghost are combined with the card look only; a change to either is worth trying on the
  // other looks too.
  return (
    <Section title="Surface">
      <div className="gallery-surfaces">
        {(['card', 'collapsed-card', 'panel'] as const).map((look) => (
          <Surface key={look} look={look}>
            {look}
          </Surface>
        ))}
        <Surface look="card" busy>
          busy
        </Surface>
        <Surface look="card" ghost>
          hidden from captures
        </Surface>
      </div>
    </Section>
  )
}

/**
 * Shows every step of the list in the same sentence, which contains a capital, descenders and a
 * number with a comma, so the steps can be compared by more than their size.
 */
function Type() {
  // The name of a step becomes part of a custom property: body gives var(--type-body), which must
  // hold a complete font shorthand. A step whose property is not defined causes no error. The
  // declaration then has no effect and the line inherits the font around it, so a line that looks
  // like its surroundings may be a misspelt step.
  return (
    <Section title="Type">
      {(['page', 'title', 'action', 'body', 'base', 'small', 'caption', 'micro', 'code'] as const).map((step) => (
        <div key={step} style={{ font: `var(--type-${step})` }}>
          {step}: Quiet mornings are for the plans of 1,024 days
        </div>
      ))}
    </Section>
  )
}

/**
 * Lies in a template literal, so three things must be escaped to arrive as written: backticks, the
 * dollar sign before a brace, and backslashes, which are doubled in the formula so that \\int
 * becomes \int. The lines start at the left edge because indentation has a meaning in Markdown.
 * The long link, the wide table and the long line of code test what happens when there is no room;
 * the Arabic line tests text from right to left. The picture at the end uses the reserved ending
 * .invalid, which never resolves, so it fails on any network.
 */
const MARKDOWN = `# A text of every kind

It has **bold**, *italic* and ~~deleted~~ words, \`code\` and [a link](https://example.com) that is [longer than a line has
room for, so that it must break](https://example.com/long).

1. One
   - with a part
   - and another
2. Two

- [x] done
- [ ] to do

> A quote
> of two lines

| Name | Amount | What somebody wrote about it at length |
|---|--:|---|
| Tea | 3.50 | A row that is wider than the place in which the table stands |
| Coffee | 12.00 | |

$$
\\int_0^1 x^2 \\, dx = \\frac{1}{3}
$$

---

\`\`\`ts
// Greets whoever is there.
export function greet(name: string, times = 3): string {
  return Array.from({ length: times }, () => \`Hello \${name}\`).join(', ') + ' and so on, until the line is longer than its box'
}
\`\`\`

هذا نص من اليمين إلى اليسار مع كلمة English فيه.

![A picture that is gone](https://example.invalid/gone.png)`

/**
 * The same long text runs through the default and the compact look, so the two can be compared
 * element by element. The quiet look gets one short sentence.
 */
function Texts() {
  // The quiet text is a plain attribute string, where backticks need no escape, unlike in the long
  // text above.
  return (
    <Section title="Markdown">
      <Markdown text={MARKDOWN} />
      <Markdown look="quiet" text="Said in passing, with *one* word and `code`." />
      <Markdown look="compact" text={MARKDOWN} />
    </Section>
  )
}
