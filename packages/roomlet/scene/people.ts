/** Those who are in the office: agents at work or on a break, and the cat. */
import { findWay, listCovered, listPlaces, type Office, type Place, type Point } from './office.ts'
import { TILE } from './props.ts'

export type AgentState = 'working' | 'idle' | 'error' | 'sleeping'
export type Agent = { id: string; name: string; state: AgentState; task: string | null; sprite: string }
export type Citizen = Agent &
  Point & {
    type: 'agent' | 'npc'
    facing: 'down' | 'left' | 'right' | 'up'
    isWalking: boolean
    /**
     * Floor pixels still to be visited, the next one first. Empty means standing.
     */
    way: Point[]
    /** Where it is, or goes to. Nobody else goes there. */
    place: Place | null
    /**
     * On the same clock as the now given to pass. Two values are signals: 0 marks somebody who has
     * just arrived, 1 somebody who should move as soon as their way is empty.
     */
    restsUntil: number
  }

export const CAT_ID = 'npc-cat'
const PIXELS_PER_MS = 0.03
const MIN_REST_MS = 4_000
const MAX_REST_MS = 14_000

/**
 * Holds who is present and moves them along. The places and covered tiles are derived from the
 * office, so moveInto has to run again after a change to the furniture. A place is reserved simply
 * by standing in a citizen's place field.
 */
export class People {
  citizens: Citizen[] = []
  #office: Office
  #places: Place[] = []
  #covered = new Set<string>()

  constructor(office: Office) {
    this.#office = office
    this.moveInto(office)
  }

  /** Also after the furniture was moved: who had a place there that is gone looks for another. */
  moveInto(office: Office) {
    this.#office = office
    this.#places = listPlaces(office)
    this.#covered = listCovered(office)
    const places = new Map(this.#places.map((place) => [place.key, place]))
    for (const citizen of this.citizens) {
      const place = places.get(citizen.place?.key ?? '') ?? null
      // Somebody with a place is lost when its key is gone; somebody without one only when the
      // room has shrunk past them. The rest stay, and those with a place are put at its new
      // position.
      const isLost = citizen.place ? !place : citizen.x > office.columns * TILE || citizen.y > office.rows * TILE
      // Ways are dropped because they were found around the old furniture.
      Object.assign(citizen, { place, way: [], isWalking: false, ...(place && { x: place.x, y: place.y }) })
      if (isLost) this.#settle(citizen)
    }
  }

  /** Who is new sits at its desk already. */
  welcome(agents: Agent[], cat: { name: string } | null) {
    const known = new Map(this.citizens.map((citizen) => [citizen.id, citizen]))
    const present: (Agent & { type: Citizen['type'] })[] = agents.map((agent) => ({ ...agent, type: 'agent' }))
    if (cat) present.push({ id: CAT_ID, name: cat.name, state: 'idle', task: null, sprite: '', type: 'npc' })
    const arrived: Citizen[] = []
    // The list is rebuilt from those present, so whoever is absent from it leaves and frees their
    // place. Known citizens keep their object, and with it their position and way.
    this.citizens = present.map((agent) => {
      const citizen = known.get(agent.id)
      if (citizen) {
        // Has to be compared before the assignment below overwrites the old state.
        if (citizen.state !== agent.state) citizen.restsUntil = 1 // goes at once
        return Object.assign(citizen, agent)
      }
      const still = { facing: 'down', isWalking: false, way: [], place: null, restsUntil: 0 } as const
      const created: Citizen = { ...agent, ...still, way: [], ...this.#randomPoint() }
      arrived.push(created)
      return created
    })
    // Only after the new list is in place: #findPlace reads the taken places from this.citizens,
    // so settling inside the map could give two newcomers the same desk.
    for (const citizen of arrived) this.#settle(citizen)
  }

  /**
   * At 0.03 pixels per millisecond, 100 ms move a walker by 3 pixels. Rest is only looked at once
   * the way is empty.
   */
  pass(elapsedMs: number, now: number) {
    for (const citizen of this.citizens) {
      if (citizen.way.length > 0) walk(citizen, elapsedMs * PIXELS_PER_MS)
      else if (citizen.restsUntil < now) {
        const hasJustCome = citizen.restsUntil === 0
        // Between 4 and 14 seconds from now, set before moving on, so the time spent walking
        // counts towards it. A newcomer only gets this time and stays seated.
        citizen.restsUntil = now + MIN_REST_MS + Math.random() * (MAX_REST_MS - MIN_REST_MS)
        if (!hasJustCome) this.#moveOn(citizen)
      }
    }
  }

  /**
   * An idle citizen looks for a break place in 7 of 10 cases; otherwise, or when none is free, it
   * strolls to a random point. All other states, error and sleeping included, belong at a desk.
   */
  #moveOn(citizen: Citizen) {
    if (citizen.state === 'idle') {
      const place = Math.random() < 0.7 ? this.#findPlace(({ type }) => type !== 'work') : null
      return this.#goTo(citizen, place)
    }
    if (citizen.place?.type === 'work') return
    const desk = this.#findPlace(({ type }) => type === 'work')
    if (desk) this.#goTo(citizen, desk) // otherwise it works where it stands
  }

  /**
   * Puts the citizen there at once, without a walk. Busy ones get only work places and idle ones
   * only the others; with none free they stand at a random point.
   */
  #settle(citizen: Citizen) {
    const isBusy = citizen.state !== 'idle'
    citizen.place = this.#findPlace(({ type }) => (type === 'work') === isBusy)
    Object.assign(citizen, citizen.place ? { x: citizen.place.x, y: citizen.place.y } : this.#randomPoint())
    citizen.facing = facingAt(citizen.place)
  }

  #goTo(citizen: Citizen, place: Place | null) {
    // Reserved from the first step, so that nobody else sets out for it.
    citizen.place = place
    citizen.way = findWay(this.#office, this.#covered, citizen, place ?? this.#randomPoint())
  }

  #findPlace(fits: (place: Place) => boolean): Place | null {
    // Includes the asking citizen's own place, so moving on leads somewhere else.
    const taken = new Set(this.citizens.map(({ place }) => place?.key))
    const free = this.#places.filter((place) => fits(place) && !taken.has(place.key))
    const isWork = free[0]?.type === 'work'
    // Desks are filled in the order of the pieces, break places by chance. This relies on the
    // filter not mixing the two kinds. With nothing free the index is 0 and the result null.
    return free[isWork ? 0 : Math.floor(Math.random() * free.length)] ?? null
  }

  #randomPoint(): Point {
    const { columns, rows } = this.#office
    for (let tries = 0; ; tries++) {
      const [x, y] = [Math.floor(Math.random() * columns), Math.floor(Math.random() * rows)]
      // After 51 covered draws the next one is taken regardless, so a room full of furniture can't
      // keep this loop running.
      if (!this.#covered.has(`${x},${y}`) || tries > 50) return { x: (x + 0.5) * TILE, y: (y + 0.9) * TILE }
    }
  }
}

function walk(citizen: Citizen, distance: number) {
  // The caller makes sure that the way is not empty.
  const next = citizen.way[0]!
  const [dx, dy] = [next.x - citizen.x, next.y - citizen.y]
  const left = Math.hypot(dx, dy)
  citizen.isWalking = true
  // Faces along the longer axis. Within half a pixel the old direction stays, so tiny corrections
  // don't turn the figure.
  if (left > 0.5) citizen.facing = Math.abs(dx) > Math.abs(dy) ? (dx < 0 ? 'left' : 'right') : dy < 0 ? 'up' : 'down'
  if (left > distance) {
    citizen.x += (dx / left) * distance
    citizen.y += (dy / left) * distance
    return
  }
  // Lands exactly on the point. Distance left over is not carried to the next one, so a call
  // passes at most one point.
  Object.assign(citizen, next)
  citizen.way.shift()
  if (citizen.way.length > 0) return
  citizen.isWalking = false
  citizen.facing = facingAt(citizen.place)
}

/**
 * Desks and utility places are used from below, with the furniture above the figure, so one turns
 * up towards it.
 */
function facingAt(place: Place | null): Citizen['facing'] {
  return place?.type === 'work' || place?.type === 'utility' ? 'up' : 'down'
}
