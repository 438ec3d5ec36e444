/*
 * Tests the way from a stored table to the drawn graph, the filters and search over it, the
 * community numbers, the dragging of a node and the parcels of names. `tableOf` turns keys and
 * named links into the columns that `toForceGraph` reads. Expected lists go by place: memories
 * first, then staged nodes, then ghosts. `GraphWork` gets a clock that the drag test moves itself.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import type { MemoryGraphTable } from '../../../window-bridge/memory.ts'
import { detectCommunities } from './communities.ts'
import { filterGraph, findFocus } from './filter-graph.ts'
import { toForceGraph } from './force-graph.ts'
import { type GraphNews, GraphWork } from './graph-work.ts'
import { createNewsReader, packNews } from './news-parcel.ts'
import { ALL_SCOPES } from './scopes.ts'

type Edge = [source: string, target: string, weight?: number]

/** Memories of the user, by their keys. An edge to anything else leads to a title that no page bears. */
function tableOf(keys: string[], links: Edge[]): MemoryGraphTable {
  const others = [...new Set(links.map(([, target]) => target).filter((target) => !keys.includes(target)))]
  // Others are counted on from the keys, as `toForceGraph` expects. A source that is neither a key
  // nor a target would become -1.
  const end = (name: string) => [...keys, ...others].indexOf(name)
  const column = (value: number) => keys.map(() => value)
  return {
    files: [{ scope: 'user', scopeId: 'user' }],
    nodes: {
      file: column(0),
      key: keys,
      title: keys,
      updatedAt: column(1),
      degree: keys.map((key) => links.filter((link) => link.slice(0, 2).includes(key)).length),
      qualityScore: keys.map((_, place) => place),
    },
    others,
    edges: {
      source: links.map(([source]) => end(source)),
      target: links.map(([, target]) => end(target)),
      resolved: links.map(([, target]) => (keys.includes(target) ? 1 : 0)),
      weight: links.map(([, , weight = 1]) => weight),
    },
  }
}

function drawnLinks(table: MemoryGraphTable) {
  const { nodes, links } = toForceGraph(table)
  return Array.from(links.source, (source, link) => `${nodes.title[source]} ${nodes.title[links.target[link]!]}`)
}

test('links to one missing title meet in one ghost, which comes after the memories', () => {
  const { nodes, links } = toForceGraph(
    tableOf(
      ['a', 'b'],
      [
        ['a', 'Atlas'],
        ['b', 'Atlas'],
        ['a', 'user:user:b'],
      ],
    ), // the last title is a node's own id
    [{ id: '7', key: 'candidate', updatedAt: 1 }],
  )
  assert.deepEqual(nodes.id, ['user:user:a', 'user:user:b', 'staged:7', 'Atlas'])
  assert.deepEqual(
    [...nodes.scope].map((scope) => ALL_SCOPES[scope]),
    ['user', 'user', 'ghost', 'ghost'],
  )
  // Staged 7 has place 2 and the ghost Atlas 3. The third link ends at b, place 1, without a ghost
  // of its own.
  assert.deepEqual([...links.target], [3, 3, 1])
})

test('a node shows its four heaviest links, the earlier ones first', () => {
  const weights = [3, 0.4, 1, 2, 1, 1]
  const links = weights.map((weight, place): Edge => ['hub', `n${place}`, weight])
  // After 3 and 2, two places are left for three links of weight 1: n2 and n4 come before n5. The
  // 0.4 of n1 is too light.
  assert.deepEqual(drawnLinks(tableOf(['hub', 'n0', 'n1', 'n2', 'n3', 'n4', 'n5'], links)), [
    'hub n0',
    'hub n3',
    'hub n2',
    'hub n4',
  ])
})

/**
 * Each letter is a node, and a third character in a link is its weight, so `cd3` weighs 3 and `ab`
 * 1. Expected numbers follow the order of the nodes.
 */
const communityCases: [rule: string, nodes: string, links: string, communities: number[]][] = [
  ['a chain is one community', 'abc', 'ab bc', [1, 1, 1]],
  ['two triangles are two, in the order of their names', 'xyzabc', 'ab bc ca xy yz zx', [2, 2, 2, 1, 1, 1]],
  ['pairs and loners belong to none', 'abcdef', 'ab bc ca de', [1, 1, 1, 0, 0, 0]],
  ['heavy links draw a node out of its triangle', 'abcde', 'ab bc ca cd3 de3', [0, 0, 1, 1, 1]],
  ['a weight that is none counts as 1, and loops do not count', 'abc', 'ab0 bc aa9', [1, 1, 1]],
]
for (const [rule, nodes, links, communities] of communityCases) {
  test(rule, () => {
    const edges = links.split(' ')
    const ends = (place: number) => edges.map((edge) => nodes.indexOf(edge[place]!))
    const weight = edges.map((edge) => Number(edge[2] ?? 1))
    assert.deepEqual([...detectCommunities([...nodes], { source: ends(0), target: ends(1), weight })], communities)
  })
}

test('filters hide nodes, and a search means the neighbours of what it finds too', () => {
  const graph = toForceGraph(
    tableOf(
      ['Anna', 'Ben', 'Cleo', 'Dan'],
      [
        ['Anna', 'Ben'],
        ['Cleo', 'Atlas'],
      ],
    ),
  )
  const all = { visibleScopes: new Set(ALL_SCOPES), degreeThreshold: 0, qualityFloor: 0 }
  const shown = (filter: Partial<typeof all>) => filterGraph(graph, { ...all, ...filter }).join('')
  assert.equal(shown({}), '11111')
  assert.equal(shown({ degreeThreshold: 1 }), '11100')
  // Scores are the places 0 to 3, so the floor is 0.5 * 3 = 1.5. Cleo and Dan pass, while the
  // ghost has 0.
  assert.equal(shown({ qualityFloor: 0.5 }), '00110')
  assert.equal(shown({ visibleScopes: new Set(['ghost']) }), '00001')

  const meant = (searchQuery: string, neighborhoodFilter: string | null = null) =>
    findFocus(graph, { searchQuery, neighborhoodFilter })?.join('')
  assert.equal(meant(' '), undefined)
  assert.equal(meant(' ANN '), '11000')
  // Anna and Atlas are meant directly, Ben and Cleo as their neighbours. Only Dan is left out.
  assert.equal(meant('ann', 'Atlas'), '11101')
  assert.equal(meant('nobody'), '00000')
})

test('a node that was dragged is let go, even when the computer was busy at that moment', async () => {
  let time = 0
  let passing = 1
  let places: Float32Array = new Float32Array()
  let rest = Promise.withResolvers<void>()
  const hear = (news: GraphNews) => {
    if (news.news !== 'positions') return
    places = news.positions
    if (news.resting) rest.resolve()
  }
  // Each look at the clock moves it on by `passing`, which decides how long a step seems to take.
  const work = new GraphWork(hear, () => (time += passing))
  const hold = async (place: number[] | null) => {
    // Renewed before the task is sent, since the promise of the earlier rest is already settled
    // and would end the wait at once.
    rest = Promise.withResolvers()
    await work.take({ task: 'hold', node: 0, place })
    await rest.promise
  }
  const table = tableOf(['a', 'b'], [['a', 'b']])
  await work.take({ task: 'load', packed: gzipSync(JSON.stringify(table)).toString('base64') })
  await rest.promise
  // The steps after this hold measure 400 ms, far over the 60 that count as fluent. Letting go
  // still gets through because node 0 is the one held; otherwise it would stay at 900.
  passing = 200
  await hold([900, 900])
  assert.deepEqual([...places.subarray(0, 2)], [900, 900])
  passing = 1
  await hold(null)
  assert.ok(places[0]! < 500)
})

test('every name reaches the page as it is, whatever an agent has written', () => {
  // The second name starts with the same half character that the separator is made of, so three
  // stand in a row where the titles are joined. Splitting must take the first two.
  const names = ['a\0b', '\u{10000}\u{103ff}', 'c\uffff\n']
  const many = Array.from({ length: 30_000 }, (_, number) => `${number}`) // they come in several parts
  const news = { news: 'graph', revision: 1, graph: toForceGraph(tableOf([...names, ...many], [])) } as GraphNews
  const heard: GraphNews[] = []
  const read = createNewsReader((piece) => heard.push(piece))
  // Sent twice, because the reader has to start the second graph with empty lists of names.
  for (const [message] of [...packNews(news), ...packNews(news)]) read(structuredClone(message))
  assert.deepEqual(heard, [news, news])
})
