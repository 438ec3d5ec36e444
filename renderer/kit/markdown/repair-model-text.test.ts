/*
 * Checks the whole chain that views use: what only looks damaged is set aside, the repairs run
 * over the rest, and the parts are put back. One table holds texts that must come out as they went
 * in, the other damaged texts with their repaired form. The tests after them cover what single
 * rows cannot: a text that is still growing, a view without formulas, the form for copying, and
 * very long input. A changed pattern should pass both tables, since catching more damage easily
 * catches sound text too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { repairBothForms, repairModelText } from './repair-model-text.ts'

/**
 * Outside code the repairs would change each of these: `b.Then` and `1.5` would get a space,
 * `a--b` a dash, and the run of empty lines would shrink to one.
 */
const code = '```js\nconst a = b.Then\n\n\nif (a--b) x["1.5"]\n```'

/** What only looks damaged. */
const untouched = {
  'figures, times and web addresses': 'Pi is 3.14, we open at 10:30. See [the guide](https://example.com/a.b/c).',
  'versions, ports and amounts': 'Node 24.1.0-rc.2 on localhost:3000 and 127.0.0.1:8080 costs $1,000.50.',
  'bare addresses': 'Ask john.smith@example.co.uk or see docs.example.com/a--b and https://example.com/x**y.',
  'names of files and in programs':
    'Edit ./src/run-events.test.ts:12, ort.fbs or Node.js, then [the notes](docs/setup.md), and call http2.Agent(a) or std::Map where process.env.PATH is set, or x.MAX_B.',
  'a quote that closes a sentence': 'He said "Go." Then she said \'No!\'',
  initials: 'The U.S. and J.R.R. Tolkien, Ph.D., e.g. today.',
  'a figure that numbers no list': 'It was founded in 2020. The rest (chapter 3) Is known since IPv6. See there.',
  'a formula': 'So $$a.B--c$$ holds.\n\n$$\n\\sum_{i=1}^n a.B\n\n** x\n$$\n\nDone.',
  'a paragraph that begins with bold text or a quote':
    'Done.\n\n**Next** step.\n\n"Go!" she said.\n\nIdeas\n\n"Ship it"',
  'paths, versions and names after a colon':
    'C:\\Users\\Ada\\file.txt, nginx:1.25.3, node:20, doi:10.1000/182, host:/var/log/a.log and mailto:ada@example.com',
  'paragraphs numbered with letters': '(a) one\n\n(b) two\n\nc) three',
  'lines of verse': 'Roses are red,  \nViolets are blue,\\\n*And so on.*',
  'targets of links below a text': 'See [a][1] or [b][2].\n\n[1]: https://example.com/a.B\n[2]: b.md',
  rules: 'One\n\n***\n\nTwo\n\n-----\n\nThree',
  'two tables': '| a | b |\n|---|---|\n| 1 | 2 |\n\n| c |\n|---|\n| 3 |',
  'text below a list item': '1. One\n\n   More of it.\n\n2. Two',
  'code with backticks in it': 'Use ``a `b.C` d`` here.\n\n````md\n```js\na.B\n```\n````',
  'a code block in a list': `1. Run\n   \`\`\`sh\n   a --b.C\n   \`\`\`\n2. Look`,
  letters: 'Dear Ada,\n\nThank you.\n\nKind regards,\n\nBob',
  'letters that go on with a small letter': 'Hallo Ada,\n\ndanke.',
  'what people say, after a dash': '¿Vienes?\n\n—Hola —dijo él.\n\n—Adiós.',
  'code between words in three backticks': 'Run ```npm i```\n\nThen *go*.',
  'indented code': 'Run\n\n    $ npm i\n    $ a --b.C\n\nThen go.',
  'stars that mark nothing': 'A 5* hotel, 2 * 3 and the ** operator.\n\n**Then** go.',
  'a short word and its letters': '**S**mart, **M**easurable',
  'addresses of devices and sources, and ranges': 'It is 00:1A:2B or ::1, git@example.com:a/b.git, /a?b=c and 1..10.',
  'characters by name': 'AT&amp;T &lt;a&gt;\n\nThen go.',
  'an attachment marker': 'Look: [tarvio-attach: /out/chart.png caption="A.B"]',
}
// The expected value is the input itself, so a row fails both when a repair touches it and when a
// part set aside is not put back as it was.
for (const [what, text] of Object.entries(untouched)) {
  test(`${what} stay as they are`, () => assert.equal(repairModelText(text), text))
}

/**
 * `repaired` is the drawn form, with marks that only drawing needs, such as the backslashes in
 * `2\*3.5\*4` or the angle brackets around an address. In `done.Next at 10:30.Then` the time is
 * set aside as a figure, so its colon gets no space, while the periods before `Next` and `Then`
 * do. In the torn sentence, `is` at the end marks a fragment, so `**42**` is joined to it with a
 * space.
 */
const repairs = [
  {
    what: 'a code block below a line of text',
    written: `Look:\n${code}\nThen go.`,
    repaired: `Look:\n\n${code}\nThen go.`,
  },
  { what: 'a code block on a line of text', written: `Look:${code}`, repaired: `Look:\n\n${code}` },
  { what: 'a list below a line of text', written: 'Buy:\n- a.b\n- c', repaired: 'Buy:\n\n- a.b\n- c' },
  {
    what: 'a table below a line of text',
    written: 'So:\n| a | b |\n|---|---|',
    repaired: 'So:\n\n| a | b |\n|---|---|',
  },
  {
    what: 'a table without lines at its sides',
    written: 'a | b\n--- | ---\n1 | 2',
    repaired: '|a | b|\n|--- | ---|\n|1 | 2|',
  },
  {
    what: 'what tells a price',
    written: '- Sushi ($$)\n- Pasta ($$)\n- Price: $$\n- Price: $$',
    repaired: '- Sushi (\\$\\$)\n- Pasta (\\$\\$)\n- Price: \\$\\$\n- Price: \\$\\$',
  },
  {
    what: 'a formula between other marks',
    written: 'So $a_1$, $n$ and \\(x\\), for $5 or $6/$HOME:\n\\[\na^2\n\\]',
    repaired: 'So $$a_1$$, $$n$$ and $$x$$, for $5 or $6/$HOME:\n\n$$\na^2\n$$',
  },
  {
    what: 'a formula on a line of its own in a sentence',
    written: 'It is\n\n$$a = b$$\n\nwhere b is 1.',
    repaired: 'It is\n\n$$\na = b\n$$\n\nwhere b is 1.',
  },
  { what: 'a note right below a text', written: 'So.[^1]\n[^1]: a.B', repaired: 'So.[^1]\n\n[^1]: a.B' },
  {
    what: 'a list of sources',
    written: 'Sources:\n\n[1]: https://a.com\n[2]: https://b.com',
    repaired: 'Sources:\n\n\\[1]: https://a.com  \n\\[2]: https://b.com',
  },
  { what: 'a product', written: '2*3.5*4, x*y*z, 2**3', repaired: '2\\*3.5\\*4, x\\*y\\*z, 2\\*\\*3' },
  {
    what: 'a web address before a wide comma',
    written: '请访问https://example.com/a.b，然后点击。',
    repaired: '请访问<https://example.com/a.b>，然后点击。',
  },
  {
    what: 'bold text in a language without spaces',
    written: '**注意：**请看**“🎉”**，**加粗**。',
    repaired: '**注意：**\u200A请看\u200A**“🎉”**，**加粗**。',
  },
  {
    what: 'the end of a letter',
    written: 'Best regards,\nAda Lovelace\n**Head** of `R`\n+49 30 1234',
    repaired: 'Best regards,  \nAda Lovelace  \n**Head** of `R`  \n+49 30 1234',
  },
  {
    what: 'a list that markdown does not know as one',
    written: `${'Long '.repeat(15)}question?\na) Yes\nb) No\n\n✓ ${'done '.repeat(15)}\n➤ next\n\nRun:\n\`a\`\n\`b\`\n\n– one\n– two\n\n•a\n•b`,
    repaired: `${'Long '.repeat(15)}question?  \na) Yes  \nb) No\n\n✓ ${'done '.repeat(15).trim()}  \n➤ next\n\nRun:  \n\`a\`  \n\`b\`\n\n– one  \n– two\n\n•a  \n•b`,
  },
  {
    what: 'a text that was broken for its length',
    written: `${'long '.repeat(15)}line\nOf words, and\nmore.`,
    repaired: `${'long '.repeat(15)}line Of words, and more.`,
  },
  {
    what: 'a link to a file with blanks in its path',
    written: 'See [the bill](/Users/ada/My Files/Bill (1).pdf) or [it](my bill.csv), not [this](/a "b c.md").',
    repaired: 'See [the bill](</Users/ada/My Files/Bill (1).pdf>) or [it](<my bill.csv>), not [this](/a "b c.md").',
  },
  { what: 'run-on sentences', written: 'done.Next at 10:30.Then', repaired: 'done. Next at 10:30. Then' },
  { what: 'a torn sentence', written: 'The answer is\n\n**42**.', repaired: 'The answer is **42**.' },
  {
    what: 'an underlined heading',
    written: 'One\n===\nTwo\n----\n# Three\n----',
    repaired: '# One\n\n## Two\n\n# Three\n----',
  },
  { what: 'a blank line that is not empty', written: 'One.\n \t\nTwo.', repaired: 'One.\n\nTwo.' },
  { what: 'a formula over two lines', written: 'So $$a\n= b$$ holds', repaired: 'So $$a = b$$ holds' },
]
for (const { what, written, repaired } of repairs) {
  test(`${what} is repaired`, () => assert.equal(repairModelText(written), repaired))
}

// A text arrives piece by piece and is drawn at each step, so an open fence must already protect
// what follows it.
test('a code block that is still being written is code already', () => {
  const whole = `Look:\n${code}`
  // The code starts at index 6, so the first slice ends in three backticks and one letter, and the
  // last is the whole text. Both sides are trimmed because a slice may end in a line break.
  for (let end = 10; end <= whole.length; end++) {
    assert.equal(repairModelText(whole.slice(0, end)).trim(), `Look:\n\n${whole.slice(6, end)}`.trim())
  }
})

test('where no formulas are drawn, they show as they were written', () => {
  const text = 'So $x^2$ and \\(a_1*b_1\\) hold: *all*.'
  // Each mark of the formula gets a backslash. The written `\(` becomes `\\\(`: the first pair
  // draws the backslash, the second the bracket. `*all*` stands outside the formulas and stays
  // emphasis.
  const drawn = 'So \\$x\\^2\\$ and \\\\\\(a\\_1\\*b\\_1\\\\\\) hold: *all*.'
  assert.equal(repairModelText(text, { formulas: false }), drawn)
})

test('whoever copies a text gets no marks that only drawing needs', () => {
  // Nothing here needs a repair, but the drawn form differs in many places: escaped stars and
  // dollars, brackets around the address, line ends with two blanks. The `**` without a partner
  // gets backslashes from the repairs themselves, and `repairBothForms` takes them out again only
  // because the text has no `\*\*` of its own.
  const written = [
    'Dear Ada,\n2*3*4 is $x^2$ or \\(y\\), **here',
    '\\[\na^2\n\\]',
    '$$E = mc^2$$',
    '**注意：**请访问https://example.com/a，很好 ($$)',
    '[1]: https://a.com\n[2]: https://b.com',
  ].join('\n\n')
  assert.equal(repairBothForms(written).written, written)
})

// No time is asserted: a pattern that tries each start of a long run against the rest of it would
// take so long here that the test shows it.
test('a model that repeats a bar, a wave, bold text or blanks without end holds no page up', () => {
  const waves = `See ${'~'.repeat(100_000)} \`a\``
  // The last text is trimmed because the repairs trim their result.
  for (const text of [`Look ${'|'.repeat(300_000)}`, waves, '**A** '.repeat(50_000).trim()]) {
    assert.equal(repairModelText(text), text)
  }
  // In a plain paragraph these blanks would shrink to one. As a table's row it only gets a bar at
  // each end, and the cell keeps all 300,000.
  const row = `c${' '.repeat(300_000)}| d`
  assert.equal(repairModelText(`a | b\n--- | ---\n${row}`), `|a | b|\n|--- | ---|\n|${row}|`)
})
