/**
 * Holds the worked examples for Claude models as plain text, which the block builder wraps in tags
 * named after each id. The text goes into the prompt as it stands, so the // notes inside the
 * strings are read by the model and are no comments of the program. They tell which field an index
 * means, since the indexes belong to imagined pages. Calls are written loosely, with unquoted keys
 * and one action of a batch per line. The lists for the other families carry the same ids in the
 * same order, and the test expects that order, so an example added, renamed or moved here concerns
 * all three.
 */
export const EXAMPLES_FOR_CLAUDE = [
  {
    id: 'form-fill-with-batch',
    lines: `  Goal: find the cheapest flight from SFO to JFK on 2026-09-14.
  Turn 1: eb_navigate {url: "https://www.google.com/travel/flights"}
  Turn 2: eb_batch {actions: [
    {tool: "eb_type", params: {interactive_index: 3, text: "SFO", clear: true}}, // From
    {tool: "eb_type", params: {interactive_index: 5, text: "JFK", clear: true}}, // To
    {tool: "eb_type", params: {interactive_index: 7, text: "2026-09-14", submit: true}} // Departure
  ]}
  Turn 3: eb_extract {question: "What is the cheapest listed fare?"}
  Outcome: three turns instead of seven, and no state reads between the fields.`,
  },
  {
    id: 'price-lookup-with-extract',
    lines: `  Goal: tell what the product on this page costs in US dollars.
  Wrong: eb_get_state, scan about 80 elements, and guess which of them is the price.
  Right: eb_extract {question: "What is the price of this product in US dollars?"}
  Outcome: one call reads a displayed value. Use eb_get_state only to find something to click or type into.`,
  },
  {
    id: 'dismiss-then-click',
    lines: `  Goal: open the first search result behind a cookie banner.
  Turn: eb_batch {actions: [
    {tool: "eb_click", params: {interactive_index: 0}}, // Accept cookies
    {tool: "eb_click", params: {interactive_index: 12}} // first result
  ]}
  Outcome: one turn. If the page changes during the batch, the batch stops and reports aborted_at: read the state and re-plan from there.`,
  },
  {
    id: 'failure-recovery-unintended-mutation',
    lines: `  Goal: fill in a checkout with 2-day delivery, and stop before the payment.
  Turn 1: eb_get_state {}
  Turn 2: eb_batch {actions: [
    {tool: "eb_type", params: {interactive_index: 4, text: "1 Main Street"}}, // Street
    {tool: "eb_type", params: {interactive_index: 6, text: "Springfield"}}, // City
    {tool: "eb_type", params: {interactive_index: 8, text: "IL"}}, // State
    {tool: "eb_type", params: {interactive_index: 10, text: "62701"}} // ZIP
  ]}
  Turn 3: eb_get_state {} // CONFIRMED_FACTS: street, city, state and ZIP read back as typed
  Turn 4: eb_click {interactive_index: 14} // 2-day delivery
  Turn 5: eb_get_state {} // city, state and ZIP are empty
  Recovery: this is an UnintendedMutation. The CAUSAL_CHAIN leads from the empty fields back to the delivery click. Return to the last confirmed good state, the one of turn 3.
  Replan: choose the delivery first, fill in the address again, and verify it with eb_get_state.`,
  },
]
