/**
 * A sentence-embedding model of a few kilobytes, written by hand: it knows the words of a few topics, and texts about the
 * same topic lie near each other. The real runtime loads it in place of the real model, so that tests of the search by
 * meaning run the code that users run.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { EMBEDDING_MODEL } from '../../main/memory/embedding/embedding-model.ts'

const TOPICS = [
  ['food', 'pizza', 'eat', 'dinner', 'favourite', 'loves'],
  ['meeting', 'monday', 'report', 'calendar', 'agenda'],
  ['car', 'drive', 'engine', 'garage'],
  ['music', 'piano', 'song', 'concert'],
]
const SPECIAL_WORDS = ['[PAD]', '[UNK]', '[CLS]', '[SEP]']
const VOCABULARY = [...SPECIAL_WORDS, ...TOPICS.flat()]
const DIMENSIONS = 16

/** Puts the model where the runtime keeps what it has fetched. */
export function writeEmbeddingModel(modelsFolder: string) {
  const folder = join(modelsFolder, EMBEDDING_MODEL)
  mkdirSync(join(folder, 'onnx'), { recursive: true })
  writeFileSync(join(folder, 'onnx', 'model.onnx'), onnxModel())
  const writeJson = (name: string, value: object) => writeFileSync(join(folder, name), JSON.stringify(value))
  writeJson('config.json', { model_type: 'bert', architectures: ['BertModel'], hidden_size: DIMENSIONS })
  writeJson('tokenizer_config.json', { tokenizer_class: 'BertTokenizer', do_lower_case: true, model_max_length: 512 })
  writeJson('tokenizer.json', tokenizer())
}

function tokenizer() {
  const id = (word: string) => VOCABULARY.indexOf(word)
  return {
    version: '1.0',
    added_tokens: SPECIAL_WORDS.map((content) => ({
      id: id(content),
      content,
      special: true,
      single_word: false,
      lstrip: false,
      rstrip: false,
      normalized: false,
    })),
    normalizer: { type: 'BertNormalizer', clean_text: true, handle_chinese_chars: true, lowercase: true },
    pre_tokenizer: { type: 'BertPreTokenizer' },
    post_processor: { type: 'BertProcessing', sep: ['[SEP]', id('[SEP]')], cls: ['[CLS]', id('[CLS]')] },
    decoder: { type: 'WordPiece', prefix: '##', cleanup: true },
    model: {
      type: 'WordPiece',
      unk_token: '[UNK]',
      continuing_subword_prefix: '##',
      max_input_chars_per_word: 100,
      vocab: Object.fromEntries(VOCABULARY.map((word, index) => [word, index])),
    },
  }
}

/** One row for each word: a part that its topic shares and a smaller one of its own. */
function wordVectors(): Float32Array {
  const table = new Float32Array(VOCABULARY.length * DIMENSIONS)
  table[(VOCABULARY.indexOf('[CLS]') + 1) * DIMENSIONS - 1] = 0.1 // a text of unknown words gets a direction too
  for (const [topic, words] of TOPICS.entries()) {
    for (const [index, word] of words.entries()) {
      const row = VOCABULARY.indexOf(word) * DIMENSIONS
      table[row + topic] = 1
      table[row + TOPICS.length + index] = 0.4
    }
  }
  return table
}

// ---- the ONNX file, a protocol buffer: one `Gather` that looks each word up in the table

const FLOAT = 1
const INT64 = 7

function onnxModel(): Buffer {
  const table = message(
    integer(1, VOCABULARY.length),
    integer(1, DIMENSIONS),
    integer(2, FLOAT),
    field(8, 'words'),
    field(9, Buffer.from(wordVectors().buffer)),
  )
  const lookUp = message(field(1, 'words'), field(1, 'input_ids'), field(2, 'last_hidden_state'), field(4, 'Gather'))
  const graph = message(
    field(1, lookUp),
    field(2, 'embedding'),
    field(5, table),
    ...['input_ids', 'attention_mask', 'token_type_ids'].map((name) => field(11, tensor(name, INT64, 2))),
    field(12, tensor('last_hidden_state', FLOAT, 3)),
  )
  const operatorSet = message(field(1, ''), integer(2, 14))
  return message(integer(1, 8), field(7, graph), field(8, operatorSet))
}

function tensor(name: string, type: number, dimensions: number): Buffer {
  const sizes = Array.from({ length: dimensions }, (_, index) => field(1, message(field(2, `size${index}`))))
  return message(field(1, name), field(2, message(field(1, message(integer(1, type), field(2, message(...sizes)))))))
}

function message(...fields: Buffer[]): Buffer {
  return Buffer.concat(fields)
}

function field(number: number, content: string | Buffer): Buffer {
  const bytes = Buffer.from(content as string)
  return Buffer.concat([variableLength(number * 8 + 2), variableLength(bytes.length), bytes])
}

function integer(number: number, value: number): Buffer {
  return Buffer.concat([variableLength(number * 8), variableLength(value)])
}

function variableLength(value: number): Buffer {
  const bytes: number[] = []
  let rest = value
  while (rest > 127) {
    bytes.push((rest & 127) | 128)
    rest >>>= 7
  }
  return Buffer.from([...bytes, rest])
}
