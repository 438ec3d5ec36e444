const POST_ACTION_DELAYS = new Map(
  Object.entries({
    click: 200,
    double_click: 200,
    right_click: 150,
    triple_click: 150,
    middle_click: 100,
    type: 100,
    press_key: 150,
    key_combo: 200,
    scroll: 250,
    drag: 300,
    cursor_position: 0,
    request_screenshot: 0,
    wait: 0,
    done: 0,
    fail: 0,
  }),
)
const OTHER_ACTION_DELAY = 150

/** How many milliseconds the screen needs after an action of this kind until it shows the outcome. */
export function getPostActionDelay(kind: string): number {
  return POST_ACTION_DELAYS.get(kind) ?? OTHER_ACTION_DELAY
}
