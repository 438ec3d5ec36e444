/** What Tarvio uses of the package, which has no declarations of its own. */
declare module 'x11' {
  import type { EventEmitter } from 'node:events'
  import type { Socket } from 'node:net'

  /** Answers whether an error was dealt with. */
  type Answer<Value> = (error: unknown, value: Value) => boolean
  // The position is relative to the parent window, so a place on the screen needs
  // TranslateCoordinates or a walk up through QueryTree.
  type Geometry = { xPos: number; yPos: number; width: number; height: number; depth: number }
  // A window that lacks the property answers without an error, with type 0 and empty data. When
  // bytesAfter is above 0, the value was longer than the length asked for, and the rest has to be
  // read from a later offset.
  type Property = { type: number; format: number; bytesAfter: number; data: Buffer }
  // The child is 0 when the pointer is over no child of the window asked about.
  type Pointer = { root: number; child: number; rootX: number; rootY: number; keyMask: number }

  // One shape stands for every kind of event, so the optional fields are there only for some
  // kinds. Check the name or type before reading them.
  export type XEvent = {
    name: string
    type: number
    wid: number
    atom?: number
    state?: number
    time: number
    keycode?: number
    /** The key of `XIRawKeyPress`. */
    detail?: number
    owner?: number
    requestor?: number
    selection?: number
    target?: number
    property?: number
    message_type?: number
    data?: number[]
  }

  export interface XClient extends EventEmitter {
    stream: Socket
    /**
     * The client picks ids itself: take one here first, then hand it to CreateWindow, CreatePixmap
     * or CreatePicture.
     */
    AllocID(): number
    ReleaseID(id: number): void
    /**
     * With onlyIfExists, a name that no client has used yet gives 0 instead of a new atom.
     */
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void
    GetAtomName(atom: number, answer: Answer<string>): void
    /**
     * The children come in stacking order, the lowest first, so the window on top is the last one.
     */
    QueryTree(window: number, answer: Answer<{ root: number; parent: number; children: number[] }>): void
    GetGeometry(drawable: number, answer: Answer<Geometry>): void
    GetWindowAttributes(window: number, answer: Answer<{ mapState: number; klass: number; visual: number }>): void
    /**
     * Offset and length count units of four bytes whatever the format is: a length of 25 reads up
     * to 100 bytes, and the next read starts at offset 25.
     */
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<Property>,
    ): void
    ChangeProperty(mode: 0, window: number, name: number, type: number, format: 8 | 32, data: Buffer | number[]): void
    /** The server shows the windows in it when the connection ends. */
    ChangeSaveSet(isAdded: boolean, window: number): void
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      answer: Answer<{ child: number; destX: number; destY: number }>,
    ): void
    /** A bit for each key that is down. */
    QueryKeymap(answer: Answer<Buffer>): void
    QueryPointer(window: number, answer: Answer<Pointer>): void
    GetInputFocus(answer: Answer<{ focus: number }>): void
    SetInputFocus(window: number, revertTo: number): void
    RaiseWindow(window: number): void
    MapWindow(window: number): void
    /**
     * The window stays invisible until MapWindow is called for it.
     */
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      kind: number,
      visual: number,
      values: { eventMask?: number; backgroundPixel?: number },
    ): void
    /**
     * The mask replaces the one this client had on the window, so it must name again the events
     * that are still wanted.
     */
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void
    SendClientMessage(destination: number, window: number, type: number, format: 32, data: number[]): void
    SendEvent(destination: number, propagate: 0 | 1, eventMask: number, event: object): void
    SetSelectionOwner(owner: number, selection: number): void
    GetSelectionOwner(selection: number, answer: Answer<number>): void
    /**
     * There is no answer here: the owner's reply arrives later as an event, whose property is 0 if
     * the owner refused.
     */
    ConvertSelection(requestor: number, selection: number, target: number, property: number): void
    CreatePixmap(id: number, drawable: number, depth: number, width: number, height: number): void
    FreePixmap(id: number): void
    GetImage(
      format: 2,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      answer: Answer<{ depth: number; data: Buffer }>,
    ): void
    /**
     * One row for each key code from first on. With codes 8 to 255, asking for all of them takes
     * first 8 and count 248; going beyond max_keycode is an error.
     */
    GetKeyboardMapping(first: number, count: number, answer: Answer<number[][]>): void
    /** A row of keys for each of the eight modifiers. */
    GetModifierMapping(answer: Answer<number[][]>): void
    /**
     * The modifiers must match exactly, so a shortcut that should also work under Caps Lock needs
     * a second grab. With these modes a press freezes the keyboard until AllowEvents is called.
     */
    GrabKey(window: number, ownerEvents: 0, modifiers: number, key: number, pointerMode: 1, keyboardMode: 0): void
    AllowEvents(mode: number, time: number): void
    /**
     * This changes the keyboard for all clients of the server. The symbols are one flat list: six
     * of them at two per key set three keys.
     */
    ChangeKeyboardMapping(first: number, symbolsPerKey: number, symbols: number[]): void
    require<Name extends keyof Extensions>(
      name: Name,
      answer: (error: unknown, extension: Extensions[Name]) => void,
    ): void
  }

  export interface Extensions {
    xtest: { FakeInput(type: number, detail: number, delay: number, root: number, x: number, y: number): void }
    xinput: {
      AllMasterDevices: number
      XISelectEvents(window: number, events: { deviceId: number; mask: 'RawKeyPress'[] }): void
    }
    shape: {
      Rectangles(op: 0, kind: 2, window: number, x: number, y: number, rectangles: number[][]): void
      /**
       * A bitmap of 0 takes the shape away again, while an empty list given to Rectangles leaves
       * the window no area at all for that kind.
       */
      Mask(op: 0, kind: 2, window: number, x: number, y: number, bitmap: number): void
      GetRectangles(window: number, kind: 0 | 2, answer: Answer<{ rectangles: number[][] }>): void
    }
    composite: { RedirectSubwindows(window: number, update: 0): void }
    render: {
      rgb24: number
      /**
       * A visual may have no format, so look at the result before it goes to CreatePicture.
       */
      findVisualFormat(visual: number): number | undefined
      /** In parts of 1, red first. */
      FillRectangles(operation: number, picture: number, color: number[], rectangles: number[]): void
      CreatePicture(id: number, drawable: number, format: number, values?: { subwindowMode: 1 }): void
      FreePicture(id: number): void
      Composite(
        operation: number,
        source: number,
        mask: number,
        target: number,
        sourceX: number,
        sourceY: number,
        maskX: number,
        maskY: number,
        x: number,
        y: number,
        width: number,
        height: number,
      ): void
    }
    res: {
      QueryClientIds(clients: { client: number; mask: 2 }[], answer: Answer<{ value: number[] }[]>): void
    }
    randr: {
      /**
       * The server assigns this number when the extension is loaded, so an event is recognised by
       * its distance from it and not by a fixed type.
       */
      firstEvent: number
      SelectInput(window: number, mask: number): void
      GetScreenResourcesCurrent(window: number, answer: Answer<{ config_timestamp: number; crtcs: number[] }>): void
      /**
       * The timestamp is the config_timestamp of GetScreenResourcesCurrent. A crtc that is
       * switched off has no outputs and no size.
       */
      GetCrtcInfo(
        crtc: number,
        timestamp: number,
        answer: Answer<{ x: number; y: number; width: number; height: number; rotation: number; output: number[] }>,
      ): void
      GetOutputPrimary(window: number, answer: Answer<number>): void
    }
  }

  type Screen = { root: number; root_depth: number; root_visual: number; pixel_width: number; pixel_height: number }
  export type Display = {
    client: XClient
    screen: Screen[]
    min_keycode: number
    max_keycode: number
    /**
     * The bits of an id that a client chooses itself; the others tell whose it is. With a mask of
     * 0x1fffff, 0x2400007 belongs to the client at 0x2400000.
     */
    resource_mask: number
  }
  const x11: {
    createClient(
      options: { display: string; bufferRequests: true },
      connected: (error: unknown, display: Display) => void,
    ): XClient
    keySyms: Record<string, { code: number; description?: string | null }>
  }
  export default x11
}
