/**
 * Holds the worked examples for models of no known family, told as prose instead of as written-out
 * calls. The block builder puts each text on the same line as its number and id, so the texts have
 * neither indentation nor line breaks. Tools are named and indexes given within the sentences,
 * which tell the same four stories as the other lists. The ids and their order must stay the same
 * as there, since the test looks for them in every block.
 */
export const EXAMPLES_FOR_OTHERS = [
  {
    id: 'form-fill-with-batch',
    lines:
      'To find the cheapest flight from SFO to JFK on 2026-09-14, open the flight search at https://www.google.com/travel/flights with eb_navigate. Then fill in all fields with one eb_batch of three eb_type steps: the origin at interactive index 3, the destination at 5 and the date at 7, with submit on the last. Then ask eb_extract for the cheapest listed fare. That takes three turns instead of seven, without reading the state between the fields.',
  },
  {
    id: 'price-lookup-with-extract',
    lines:
      'To tell what a product costs, do not read the state and guess among about 80 elements. Call eb_extract once with the question "What is the price of this product in US dollars?". Use eb_get_state only to find something to click or type into.',
  },
  {
    id: 'dismiss-then-click',
    lines:
      'To open the first search result behind a cookie banner, run one eb_batch of two eb_click steps: the accept button of the banner at interactive index 0, then the first result at 12. If the page changes during the batch, the batch stops and reports aborted_at; read the state and re-plan from there.',
  },
  {
    id: 'failure-recovery-unintended-mutation',
    lines:
      'In a checkout, read the state, type the shipping address with one eb_batch, read the state again and keep the values that you read back as CONFIRMED_FACTS. Then click the delivery option "2-day delivery" at interactive index 14 and read the state: city, state and ZIP are empty. This is an UnintendedMutation. Follow the CAUSAL_CHAIN back to the delivery click and return to the last confirmed good state. Choose the delivery first, fill in the address again and verify it.',
  },
]
