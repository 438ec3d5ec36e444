/**
 * Holds the worked examples for Gemini and OpenAI models, which the block builder numbers and
 * heads with their ids. The arguments of a call are written as strict JSON with quoted keys, and a
 * batch stays on one line. JSON has no comments, so what a call does is said in the sentence
 * around it or left to the goal. Each text starts with two spaces because it begins on a line of
 * its own below the heading. Tool names, interactive indexes and outcomes agree with those in the
 * list for Claude, so a change to how a tool is called has to be made in both.
 */
export const EXAMPLES_FOR_GEMINI_AND_GPT = [
  {
    id: 'form-fill-with-batch',
    lines: `  Goal: find the cheapest flight from SFO to JFK on 2026-09-14.
  Step 1: eb_navigate {"url": "https://www.google.com/travel/flights"}
  Step 2: eb_batch {"actions": [{"tool": "eb_type", "params": {"interactive_index": 3, "text": "SFO", "clear": true}}, {"tool": "eb_type", "params": {"interactive_index": 5, "text": "JFK", "clear": true}}, {"tool": "eb_type", "params": {"interactive_index": 7, "text": "2026-09-14", "submit": true}}]}
  Step 3: eb_extract {"question": "What is the cheapest listed fare?"}
  Outcome: three turns instead of seven, and no state reads between the fields.`,
  },
  {
    id: 'price-lookup-with-extract',
    lines: `  Goal: tell what the product on this page costs in US dollars.
  Wrong: call eb_get_state, scan about 80 elements, and guess which of them is the price.
  Right: eb_extract {"question": "What is the price of this product in US dollars?"}
  Rule: read displayed values with eb_extract. Use eb_get_state only to find something to click or type into.`,
  },
  {
    id: 'dismiss-then-click',
    lines: `  Goal: accept the cookie banner and open the first search result.
  Step: eb_batch {"actions": [{"tool": "eb_click", "params": {"interactive_index": 0}}, {"tool": "eb_click", "params": {"interactive_index": 12}}]}
  Outcome: one turn. If the page changes during the batch, the batch stops and reports aborted_at: read the state and re-plan from there.`,
  },
  {
    id: 'failure-recovery-unintended-mutation',
    lines: `  Goal: fill in a checkout with 2-day delivery, and stop before the payment.
  Step 1: eb_get_state {}
  Step 2: eb_batch {"actions": [{"tool": "eb_type", "params": {"interactive_index": 4, "text": "1 Main Street"}}, {"tool": "eb_type", "params": {"interactive_index": 6, "text": "Springfield"}}, {"tool": "eb_type", "params": {"interactive_index": 8, "text": "IL"}}, {"tool": "eb_type", "params": {"interactive_index": 10, "text": "62701"}}]}
  Step 3: eb_get_state {} reads the address back as typed: keep it as CONFIRMED_FACTS.
  Step 4: eb_click {"interactive_index": 14} chooses 2-day delivery.
  Step 5: eb_get_state {} shows that city, state and ZIP are empty.
  Recovery: this is an UnintendedMutation. Follow the CAUSAL_CHAIN back to the delivery click, return to the last confirmed good state, choose the delivery first, fill in the address again, and verify it.`,
  },
]
