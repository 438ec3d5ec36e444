/** WhatsApp's server, and the phone of the user, who scans the code and writes to themselves. */
import { setTimeout as wait } from 'node:timers/promises'
import {
  addTransactionCapability,
  type BinaryNode,
  Curve,
  encodeBigEndian,
  generateSignalPubKey,
  getBinaryNodeChild,
  getBinaryNodeChildren,
  hmacSign,
  initAuthCreds,
  KEY_BUNDLE_TYPE,
  proto,
  type SignalDataSet,
  type SignalKeyStore,
  unpadRandomMax16,
  WA_ADV_ACCOUNT_SIG_PREFIX,
  writeRandomPadMax16,
  xmppPreKey,
  xmppSignedPreKey,
} from 'baileys'
import { makeLibSignalRepository } from 'baileys/lib/Signal/libsignal.js'
import { WebSocketServer } from 'ws'
import type { startOutside } from './outside.ts'
import { serveConnection } from './whatsapp-connection.ts'

/**
 * Plays both the server and the phone against the app. A connection without an account is offered
 * codes; `scan` answers with the phone's signature, and once the app has signed too it is told to
 * connect again. A paired connection becomes `live`, and `answer` then decrypts its messages into
 * `received` and replies to its queries. `write` goes the other way and needs both `live` and the
 * keys that the app has deposited. The switches that a test flips are shared by all connections of
 * one `startWhatsApp`.
 */
type Outside = Awaited<ReturnType<typeof startOutside>>
type Send = (node: BinaryNode) => void

const CHECK_MS = 20
const SERVER = 's.whatsapp.net'
const ACCOUNT = `4900@${SERVER}`
/** The phone is device 0 of the account, and the app becomes this one. */
const APP = `4900:7@${SERVER}`
const SILENT = {
  level: 'silent',
  // Whoever asks for a child logger gets this same silent one.
  child: () => SILENT,
  ...{ trace() {}, debug() {}, info() {}, warn() {}, error() {} },
}

export async function startWhatsApp(outside: Outside) {
  const phone = await createPhone()
  const received: string[] = []
  let pairing: Send | null = null
  let live: Send | null = null
  let bundle: BinaryNode | null = null

  // Empty means that nothing waits, so only a text with content can be missed.
  let missed = ''
  let isBusy = true // for the first connection
  let isBreaking = false
  const server = new WebSocketServer({
    server: outside.server,
    path: '/web.whatsapp.com/ws/chat',
    verifyClient(_, answer) {
      // The first attempt is refused with 503 and clears the flag, so the app gets in only if it
      // tries again.
      answer(!isBusy, 503)
      isBusy = false
    },
  })
  server.on('connection', (socket) =>
    serveConnection(socket, {
      async onConnected(isPaired, send) {
        if (!isPaired) {
          pairing = send
          const content = ['r1', 'r2'].map((ref) => ({ tag: 'ref', attrs: {}, content: Buffer.from(ref) }))
          return send(question('p1', [{ tag: 'pair-device', attrs: {}, content }]))
        }
        // Must come before `write` below, which sends through `live`: after a reconnection that
        // would still be the ended connection.
        live = send
        send({ tag: 'success', attrs: { t: now(), lid: '999:7@lid' } })
        if (missed) {
          // Counted before the text goes out, so that a quick answer is not overlooked by the loop
          // below.
          const count = received.length
          await write(missed, { offline: '1' })
          missed = ''
          while (received.length === count) await wait(CHECK_MS)
        }
        send({ tag: 'ib', attrs: {}, content: [{ tag: 'offline', attrs: { count: '0' } }] })
      },
      onNode: (node, send) => void answer(node, send),
    }),
  )

  // Goes from the special to the general: the end of pairing, messages, then queries. A query that
  // nothing here recognises still gets an empty result, so that the app does not wait for it in
  // vain.
  async function answer(node: BinaryNode, send: Send) {
    const [first] = Array.isArray(node.content) ? node.content : []
    // Code 515 asks the client to start its connection again, this time with the account it has
    // just got.
    if (first?.tag === 'pair-device-sign') return send({ tag: 'stream:error', attrs: { code: '515' } })
    if (node.tag === 'message') {
      if (isBreaking) {
        // Cuts the sockets without a closing handshake, before the message is recorded or
        // acknowledged.
        for (const socket of server.clients) socket.terminate()
        return
      }
      const { attrs, content } = findEncrypted(node)[0]! // the others are for the phone under its other name
      const type = attrs['type'] as 'pkmsg' | 'msg'
      const plain = await phone.signal.decryptMessage({ jid: APP, type, ciphertext: content as Uint8Array })
      const message = proto.Message.decode(unpadRandomMax16(plain))
      // What an account's device writes to the account itself comes wrapped for its other devices;
      // anything else is read as it is.
      const { conversation, extendedTextMessage } = message.deviceSentMessage?.message ?? message
      // A message without text is recorded as an empty string, so the length of `received` still
      // grows for those who wait for it.
      received.push(conversation || extendedTextMessage?.text || '')
      const { id, to } = node.attrs
      return send({ tag: 'ack', attrs: { class: 'message', id: id!, from: to!, t: now() } })
    }
    // Drops the app's results for the questions asked here, which need no answer.
    if (node.tag !== 'iq' || node.attrs['type'] === 'result') return
    const reply = (content?: BinaryNode[]) =>
      send({ tag: 'iq', attrs: { id: node.attrs['id']!, type: 'result', from: SERVER }, ...(content && { content }) })
    // Such as "encrypt get key"; without a child node it ends in "undefined".
    const subject = `${node.attrs['xmlns']} ${node.attrs['type']} ${first?.tag}`
    // Reports that the server has no pre-keys left, which brings the client to deposit some.
    if (first?.tag === 'count') return reply([{ tag: 'count', attrs: { value: '0' } }])
    // Only the first deposit is kept, so the positions that `readBundle` picks pre-keys by stay
    // the same. It falls through to the empty reply.
    if (subject.startsWith('encrypt set')) bundle ??= node
    if (subject === 'encrypt get key') return reply([phone.keysFor(getBinaryNodeChildren(first, 'user'))])
    if (subject.startsWith('usync')) return reply([listDevices(first!)])
    reply()
  }

  const write = async (text: string, more = {}) => {
    // The keys may be deposited only after the connection is open, so both are awaited, without a
    // time limit.
    while (!live || !bundle) await wait(CHECK_MS)
    const message = { deviceSentMessage: { destinationJid: ACCOUNT, message: { conversation: text } } }
    const { type, ciphertext } = await phone.encrypt(message, bundle)
    // `more` comes last and can add or replace attributes; a missed text gets its `offline` mark
    // this way.
    const attrs = {
      id: `M${Date.now()}${text.length}`,
      from: ACCOUNT,
      recipient: ACCOUNT,
      type: 'text',
      t: now(),
      ...more,
    }
    live({ tag: 'message', attrs, content: [{ tag: 'enc', attrs: { v: '2', type }, content: ciphertext }] })
  }
  return {
    /** What the app has written, as the phone reads it. */
    received,
    write,
    forgetSession: phone.forgetSession,
    /** `code` is what the app shows. */
    scan: (code: string) => pairing!(question('p2', [phone.pair(code)])),
    /** The app loses its connection. On the next one it gets the text, and all is told only once it has written something, too. */
    writeWhileAway(text: string) {
      // Set before the connection is ended, so that the next one finds it.
      missed = text
      live!({ tag: 'stream:error', attrs: { code: '515' } })
    },
    /** The connection breaks at each answer from now on, which the phone never gets. */
    breakAtAnswers() {
      isBreaking = true
    },
    unlink() {
      const content = [{ tag: 'conflict', attrs: { type: 'device_removed' } }]
      // Code 401 with this conflict is what a client is told when its device has been removed from
      // the account.
      live!({ tag: 'stream:error', attrs: { code: '401' }, content })
    },
    // Hands out the growing list itself, not a copy: later texts appear in it, too.
    async receivedTexts(count: number): Promise<string[]> {
      while (received.length < count) await wait(CHECK_MS)
      return received
    },
  }
}

/**
 * Gives the phone its own credentials, key store and Signal sessions, made with the library's own
 * functions. The session with the app is opened at the first `encrypt` and used until
 * `forgetSession`; `signal` is exposed so that the server's side can decrypt with the same state.
 */
async function createPhone() {
  const account = Curve.generateKeyPair()
  const creds = { ...initAuthCreds(), me: { id: `4900:0@${SERVER}` } }
  // The Signal repository works in transactions, which the plain store does not offer.
  const keys = addTransactionCapability(createKeyStore(), SILENT, { maxCommitRetries: 1, delayBetweenTriesMs: 1 })
  const preKey = Curve.generateKeyPair()
  // Stored under id 1 because `keysFor` hands it out under that id; the app's first message names
  // it, and decryption looks it up.
  await keys.set({ 'pre-key': { 1: preKey } })
  const signal = makeLibSignalRepository({ creds, keys }, SILENT)
  let hasSession = false
  let sessions = 0
  return {
    signal,

    /** As after the phone has been set up anew. */
    forgetSession() {
      hasSession = false
    },

    async encrypt(message: proto.IMessage, bundle: BinaryNode) {
      // Each new session takes the next pre-key of the bundle, since one is meant for a single
      // use: the first session takes position 0, the one after `forgetSession` position 1.
      if (!hasSession) await signal.injectE2ESession({ jid: APP, session: readBundle(bundle, sessions++) })
      hasSession = true
      const data = writeRandomPadMax16(proto.Message.encode(message).finish())
      return signal.encryptMessage({ jid: APP, data })
    },

    // Each user asked for gets the same keys under the requested jid, so the account's other name
    // leads to this phone as well.
    keysFor: (users: BinaryNode[]): BinaryNode => ({
      tag: 'list',
      attrs: {},
      content: users.map(({ attrs }) => ({
        tag: 'user',
        attrs: { jid: attrs['jid']! },
        content: [
          { tag: 'registration', attrs: {}, content: encodeBigEndian(creds.registrationId) },
          { tag: 'type', attrs: {}, content: KEY_BUNDLE_TYPE },
          { tag: 'identity', attrs: {}, content: creds.signedIdentityKey.public },
          xmppSignedPreKey(creds.signedPreKey),
          xmppPreKey(preKey, 1),
        ],
      })),
    }),

    pair(code: string): BinaryNode {
      // From "x#a,b,c,d" this takes c and d, both in base64.
      const [, , identity, secret] = code.split('#')[1]!.split(',')
      const details = proto.ADVDeviceIdentity.encode({ rawId: 1, timestamp: 1, keyIndex: 1 }).finish()
      // The signature covers the app's identity key, which ties the account to this one device.
      const signed = Buffer.concat([WA_ADV_ACCOUNT_SIG_PREFIX, details, Buffer.from(identity!, 'base64')])
      const accountSignature = Curve.sign(account.private, signed)
      const identityBytes = proto.ADVSignedDeviceIdentity.encode({
        details,
        accountSignatureKey: account.public,
        accountSignature,
      }).finish()
      // Keyed with the secret from the code, it proves that the sender has seen the code. It
      // covers exactly the bytes sent along as `details`.
      const hmac = hmacSign(identityBytes, Buffer.from(secret!, 'base64'))
      const proof = proto.ADVSignedDeviceIdentityHMAC.encode({ details: identityBytes, hmac }).finish()
      return {
        tag: 'pair-success',
        attrs: {},
        content: [
          { tag: 'device-identity', attrs: {}, content: proof },
          { tag: 'device', attrs: { jid: APP, lid: '999:7@lid' } },
          { tag: 'platform', attrs: { name: 'android' } },
        ],
      }
    },
  }
}

function createKeyStore(): SignalKeyStore {
  const values = new Map<string, unknown>()
  return {
    // Ids without a value are left out of the result. Type and id are joined into one key, such as
    // "pre-key1".
    get: (type, ids) =>
      Object.fromEntries(ids.filter((id) => values.has(type + id)).map((id) => [id, values.get(type + id)])) as never,
    set(changes: SignalDataSet) {
      for (const [type, entries] of Object.entries(changes)) {
        for (const [id, value] of Object.entries(entries ?? {})) {
          // A null value means removal, which is how used keys disappear.
          if (value) values.set(type + id, value)
          else values.delete(type + id)
        }
      }
    },
  }
}

/** What the app has deposited, so that others can write to it. */
function readBundle(bundle: BinaryNode, preKeyIndex: number) {
  const child = (node: BinaryNode | undefined, tag: string) => getBinaryNodeChild(node, tag)
  const bytes = (node: BinaryNode | undefined, tag: string) => Buffer.from(child(node, tag)!.content as Uint8Array)
  // Past the end of the deposited list the key is undefined, and reading its bytes below throws.
  const [signed, preKey] = [child(bundle, 'skey'), getBinaryNodeChildren(child(bundle, 'list'), 'key')[preKeyIndex]]
  // Numbers are big-endian, four bytes for the registration and three for key ids: 0, 1, 2 is 258.
  // `generateSignalPubKey` puts the type byte before a bare 32-byte key.
  return {
    registrationId: bytes(bundle, 'registration').readUIntBE(0, 4),
    identityKey: generateSignalPubKey(bytes(bundle, 'identity')),
    signedPreKey: {
      keyId: bytes(signed, 'id').readUIntBE(0, 3),
      publicKey: generateSignalPubKey(bytes(signed, 'value')),
      signature: bytes(signed, 'signature'),
    },
    preKey: { keyId: bytes(preKey, 'id').readUIntBE(0, 3), publicKey: generateSignalPubKey(bytes(preKey, 'value')) },
  }
}

/**
 * Reports the phone, device 0, as the only device of each account asked for. A user asked for
 * without a jid is taken to be the account itself.
 */
function listDevices(question: BinaryNode): BinaryNode {
  const device = { tag: 'device', attrs: { id: '0' } }
  const devices = { tag: 'devices', attrs: {}, content: [{ tag: 'device-list', attrs: {}, content: [device] }] }
  const users = getBinaryNodeChildren(getBinaryNodeChild(question, 'list'), 'user')
  const content = users.map(({ attrs }) => ({
    tag: 'user',
    attrs: { jid: attrs['jid'] ?? ACCOUNT },
    content: [devices],
  }))
  return {
    tag: 'usync',
    attrs: {},
    content: [
      { tag: 'result', attrs: {} },
      { tag: 'list', attrs: {}, content },
    ],
  }
}

/**
 * Searches depth first, so the results stand in the order of the message and the first can be
 * picked by position.
 */
function findEncrypted(node: BinaryNode): BinaryNode[] {
  if (node.tag === 'enc') return [node]
  return Array.isArray(node.content) ? node.content.flatMap(findEncrypted) : []
}

function question(id: string, content: BinaryNode[]): BinaryNode {
  return { tag: 'iq', attrs: { id, type: 'set', from: SERVER, xmlns: 'md' }, content }
}

function now(): string {
  return String(Math.floor(Date.now() / 1_000))
}
