/*
 * Tests reading pages and searching the web against a fake outside server. The first test changes
 * the answer of one address again and again to go through texts, links, forwards, character sets,
 * long bodies and failures. The second leads the search service's address to the fake server
 * through an environment variable, then checks both what was sent and what is answered.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Answer, json, startOutside } from '../../../test/fakes/outside.ts'
import { takeWhole, turn } from './tools-fixture.ts'
import { createWebTools } from './web-tools.ts'

/**
 * Sends the body without a content type, so the reader has to cope without being told what it
 * gets.
 */
const page =
  (body: string): Answer =>
  (_call, response) =>
    void response.end(body)

/**
 * Some pairs guard against reading too much or too little: nav-item inside nav must not end it
 * early, a header within an article is kept while the page's own goes, and "<!--" inside a script
 * opens no comment. Preformatted text keeps its indentation, and a script that is never closed
 * stays as text.
 */
const pages: [html: string, text: string][] = [
  ['<head><title>News</title></head><body><HEADER id="a">Menu</HEADER >\n <p>One</p><p> Two </p>', 'News\nOne\nTwo'],
  [
    '<nav>x<nav-item>y</nav-item></nav><script>if (a < b) c()</script><style>p {}</style>Text<footer>z</footer>',
    'Text',
  ],
  ['<header>Menu</header><article><header><h1>News</h1>By Ada</header>Text</article>', 'News\nBy Ada\nText'],
  ['<script>"<!--"</script><!-- <p>$19</p> --><!--[if !mso]><!-->$29<!--<![endif]-->', '$29'],
  ['Write<pre><b>if</b> a &lt; <i>b</i>:\n  <b>print</b>(a)<br>end</pre>Run', 'Write\nif a < b:\n  print(a)\nend\nRun'],
  ['&amp;lt;&nbsp;&quot;&#65;&apos;', `< "A'`],
  ['K&#246;ln isn&#x2019;t far: &#8364;&#160;50', 'Köln isn’t far: €\u00a050'],
  ['<script>never closed', 'never closed'],
]

test('a page is read as the text that a visitor sees', async (t) => {
  const outside = await startOutside()
  t.after(outside.stop)
  const { scrape_page } = createWebTools({ fetch, environment: {} })
  const url = `${outside.base}/page`
  const read = (...answers: Answer[]) => {
    outside.on('GET page', ...answers)
    return scrape_page({ url }, turn)
  }
  for (const [html, content] of pages) {
    assert.partialDeepStrictEqual(await read(page(html)), { url, content, length: content.length })
  }
  // A link without words is left out. The next two lead to the same address, spelled with
  // different entities, so it is shown once. The one beginning with // takes over the page's http,
  // and links within the page or to a mailbox keep only their words.
  const results = `<a href="/a"><img></a><a class=b href="/a?x=1&amp;y=2"><h3>One</h3></a><a href='/a?x=1&#38;y=2'>Words</a>
    <p>See <a href=//b.example/>B</a> or <a href="#top">up</a><a name="here">,</a> <a href="mailto:a@b.example">mail</a>`
  outside.on('GET page', page(results))
  const { content: linked } = await scrape_page({ url, links: true }, turn)
  assert.equal(linked, `One\n(${outside.base}/a?x=1&y=2)\nWords\nSee\nB (http://b.example/)\nor\nup\n,\nmail`)
  // A million opening brackets without a closing one: a pattern that scans to the end from each of
  // them would need time that grows with the square of their number.
  outside.on('GET page', page(`<a href="/a">${'<'.repeat(1_000_000)}</a>Text`))
  assert.partialDeepStrictEqual(await scrape_page({ url, links: true }, turn), { content: 'Text' }, 'at once')
  outside.on('GET found', page('Found'))
  // The forward hides in a noscript element, with a tag in capitals, a quoted address and an
  // entity in it. The answer must give the address where the text was found in the end.
  const forward = `<script>go()</script><noscript><META http-equiv="refresh" content="0;URL='/found?a=1&amp;b=2'"></noscript>`
  assert.partialDeepStrictEqual(await read(page(forward)), { url: `${outside.base}/found?a=1&b=2`, content: 'Found' })
  // A page that forwards to itself must not be fetched for ever; it ends as an empty text.
  assert.partialDeepStrictEqual(await read(page(forward.replace('found', 'page'))), { content: '' }, 'to itself')
  // Beyond its title the page has nothing to read until its script has run, which takes a browser,
  // so the note must name the tool that has one.
  const { note: hint } = await read(page('<title>Shop</title><div id="root"></div><script src="shop.js"></script>'))
  assert.match(String(hint), /control_browser/)
  assert.match(outside.calls[0]!.headers['user-agent']!, /^Mozilla.*Chrome/)

  // Latin-1 writes "ü" as one byte that is not valid UTF-8 on its own. The name comes out right
  // only if the character set is taken from the header, from the meta tag or, when neither names
  // one, by falling back.
  const inLatin1 = (type: string, body: string): Answer => {
    return (_call, response) => void response.writeHead(200, { 'content-type': type }).end(body, 'latin1')
  }
  assert.partialDeepStrictEqual(await read(inLatin1('text/html; charset=ISO-8859-1', 'Müller')), { content: 'Müller' })
  assert.partialDeepStrictEqual(await read(inLatin1('text/html', 'Müller')), { content: 'Müller' })
  const declared = '<meta http-equiv="Content-Type" content="text/html; charset=windows-1252">Müller'
  assert.partialDeepStrictEqual(await read(inLatin1('text/html', declared)), { content: 'Müller' })
  // An unknown character set must not make the read fail.
  assert.partialDeepStrictEqual(await read(inLatin1('text/html; charset=none', 'Ann')), { content: 'Ann' })
  // As HTML, the part from "<3" to "5>" would be lost as a tag; plain text has to come back
  // untouched.
  const code = 'for i in a:\n  if i<3 and 5>i: b(i)'
  assert.partialDeepStrictEqual(await read(inLatin1('text/plain; charset=utf-8', code)), { content: code })
  assert.match(String((await read(inLatin1('application/pdf', '%PDF'))).error), /a file \(application\/pdf\)/)

  // The emoji takes two units, at 5,999 and 6,000, so a cut after 6,000 would split it. Hence
  // 5,999 letters are expected, while the length counts it all: 5,999 + 2 + 4,000 = 10,001.
  const long = `${'a'.repeat(5_999)}😀${'b'.repeat(4_000)}`
  const { note, ...start } = (await read(page(long))) as { note: string }
  assert.deepEqual(start, { url, content: `${'a'.repeat(5_999)}\n[truncated]`, length: 10_001 })
  assert.equal(takeWhole({ note }), long)
  assert.deepEqual(await read(json({}, 404)), { error: 'HTTP 404 Not Found' })
  assert.match(String((await read(json({}, 403)))['hint']), /control_browser/)
  // This answer has no end, so the reader must break off by itself and still keep what it got.
  // Clearing the interval on close matters, as it would otherwise keep the test process running.
  const endless: Answer = (_call, response) => {
    const writing = setInterval(() => response.write('a'.repeat(100_000)))
    response.on('close', () => clearInterval(writing))
  }
  assert.ok(takeWhole(await read(endless)).length >= 5_000_000)
  assert.match(String((await scrape_page({ url: 'nowhere' }, turn)).error), /URL/)
  // fetch puts the real reason into the cause; the message must show both.
  const refused = () => Promise.reject(new TypeError('fetch failed', { cause: new Error('certificate has expired') }))
  const { scrape_page: scrapeInVain } = createWebTools({ fetch: refused, environment: {} })
  assert.deepEqual(await scrapeInVain({ url }, turn), { error: 'fetch failed: certificate has expired' })
})

const topics = [
  { query: 'latest phone release', topic: 'news' },
  { query: 'NEWS of the day', topic: 'news' },
  { query: 'who currently leads', topic: 'general' },
]

test('a search answers the first results and images, and says what went wrong', async (t) => {
  const outside = await startOutside()
  // The variable belongs to the whole process, so it is removed afterwards, or later tests would
  // be led to a server that has stopped.
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  t.after(() => {
    delete process.env.TARVIO_OUTSIDE_BASE
    outside.stop()
  })
  // The tools get this object while it is empty, and the key is added further down: it must be
  // read at each search, not when the tools are created.
  const environment: NodeJS.ProcessEnv = {}
  const { web_search } = createWebTools({ fetch, environment })
  const search = (query: string, answer: Answer, signal = turn.signal) => {
    outside.on('POST api.tavily.com/search', answer)
    return web_search({ query }, { ...turn, signal })
  }
  assert.deepEqual(await search(' ', json({})), { error: 'Missing search query.' })
  const { error, hint } = await search('x', json({}))
  assert.match(`${error} ${hint}`, /^Missing TAVILY_API_KEY.*scrape_page/)

  environment['TAVILY_API_KEY'] = 'key'
  const result = { title: 'One', url: 'https://one.example', content: 'a'.repeat(500), score: 0.9, more: 1 }
  const images = ['https://one.example/a.png', { url: 'https://one.example/b.png', description: 'B', more: 1 }]
  // Eight results come in and five remain, the empty one among them. Each text is cut from 500 to
  // 400 characters, and the field `more` is dropped.
  const found = await search('x', json({ answer: 'Yes', results: [{}, ...Array(7).fill(result)], images }))
  const kept = { title: 'One', url: 'https://one.example', content: 'a'.repeat(400), score: 0.9 }
  // The detour through JSON removes fields that are undefined, such as the missing date, which the
  // strict comparison would count as a difference.
  assert.deepEqual(JSON.parse(JSON.stringify(found)), {
    query: 'x',
    answer: 'Yes',
    results: [{ title: '', url: '', content: '' }, ...Array(4).fill(kept)],
    images: [{ url: 'https://one.example/a.png' }, { url: 'https://one.example/b.png', description: 'B' }],
  })
  for (const { query, topic } of topics) {
    assert.partialDeepStrictEqual(await search(query, json({})), { results: [], images: [] })
    assert.partialDeepStrictEqual(outside.calls.at(-1)!.body, { api_key: 'key', query, topic, max_results: 5 })
  }
  await assert.rejects(search('x', json({ no: 1 }, 432)), { message: 'Tavily search failed (432): {"no":1}' })
  // The server never answers, so only the signal can end the search. The error must reach the
  // caller as a rejection and not as an answer.
  const hanging = search('x', () => {}, AbortSignal.timeout(50))
  await assert.rejects(hanging, { name: 'TimeoutError' })
})
