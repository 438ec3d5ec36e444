/** The encrypted connection between WhatsApp's server and a client, from the server's end. */
import { createHash } from 'node:crypto'
import {
  aesDecryptGCM,
  aesEncryptGCM,
  type BinaryNode,
  Curve,
  decodeBinaryNode,
  encodeBinaryNode,
  hkdf,
  NOISE_MODE,
  NOISE_WA_HEADER,
  proto,
} from 'baileys'
import type { WebSocket } from 'ws'

/**
 * Plays the server's half of a Noise handshake on a web socket, then carries encrypted nodes both
 * ways. Bytes are cut into frames, and `step` decides whether a frame is the client's hello, its
 * finish or a node. `Noise` keeps the running hash and key until it yields the two lasting keys;
 * from then on the caller gets nodes and a `send`. These key pairs live as long as the module, the
 * ephemeral one as long as its connection.
 */
const [root, intermediate, server] = [Curve.generateKeyPair(), Curve.generateKeyPair(), Curve.generateKeyPair()]
const NOTHING = Buffer.alloc(0)

type Listener = {
  /** Whether the client has an account already. */
  onConnected: (isPaired: boolean, send: (node: BinaryNode) => void) => void
  onNode: (node: BinaryNode, send: (node: BinaryNode) => void) => void
}

export function serveConnection(socket: WebSocket, { onConnected, onNode }: Listener) {
  const noise = new Noise()
  const ephemeral = Curve.generateKeyPair()
  let unread: Buffer = NOTHING
  let isIntroduced = false
  let step: 'hello' | 'finish' | 'open' = 'hello'
  let keys = { out: NOTHING, in: NOTHING }
  const counts = { out: 0, in: 0 }

  const write = (data: Uint8Array) => {
    const length = Buffer.alloc(3)
    length.writeUIntBE(data.length, 0, 3)
    socket.send(Buffer.concat([length, data]))
  }
  // Usable only after the handshake, when `keys` is filled. The client counts along, so nodes must
  // leave in the order in which they are encrypted.
  const send = (node: BinaryNode) =>
    write(aesEncryptGCM(encodeBinaryNode(node), keys.out, nonce(counts.out++), NOTHING))

  const read = async (frame: Buffer) => {
    if (step === 'hello') {
      const client = proto.HandshakeMessage.decode(frame).clientHello!.ephemeral!
      // Both ends must note and mix the same things in the same order, or the next decryption
      // fails.
      noise.note(client)
      noise.note(ephemeral.public)
      noise.mix(Curve.sharedKey(ephemeral.private, client))
      const publicKey = noise.encrypt(server.public)
      noise.mix(Curve.sharedKey(server.private, client))
      const serverHello = { ephemeral: ephemeral.public, static: publicKey, payload: noise.encrypt(certificates()) }
      step = 'finish'
      write(proto.HandshakeMessage.encode({ serverHello }).finish())
    } else if (step === 'finish') {
      const finish = proto.HandshakeMessage.decode(frame).clientFinish!
      // The argument is decrypted with the old key before `mix` replaces it; the payload needs the
      // new one.
      noise.mix(Curve.sharedKey(ephemeral.private, noise.decrypt(finish.static!)))
      const { username } = proto.ClientPayload.decode(noise.decrypt(finish.payload!))
      keys = noise.finish()
      step = 'open'
      onConnected(Boolean(username), send)
    } else {
      onNode(await decodeBinaryNode(aesDecryptGCM(frame, keys.in, nonce(counts.in++), NOTHING)), send)
    }
  }
  // Decoding is asynchronous, so frames queue here to keep their order. After one that fails, no
  // later one is read.
  let lastRead = Promise.resolve()
  socket.on('message', (data: Buffer) => {
    unread = Buffer.concat([unread, data])
    if (!isIntroduced) {
      unread = unread.subarray(NOISE_WA_HEADER.length)
      noise.note(Buffer.from(NOISE_WA_HEADER))
      isIntroduced = true
    }
    // A socket message may hold part of a frame or several; the rest stays in `unread`.
    while (unread.length >= 3 && unread.length >= 3 + unread.readUIntBE(0, 3)) {
      const end = 3 + unread.readUIntBE(0, 3)
      const frame = unread.subarray(3, end)
      unread = unread.subarray(end)
      lastRead = lastRead.then(() => read(frame))
    }
  })
}

/** What both ends have exchanged so far goes into each new key. */
class Noise {
  #hash: Buffer = Buffer.from(NOISE_MODE)
  #salt = this.#hash
  #key = this.#hash
  #count = 0

  note(data: Uint8Array) {
    this.#hash = createHash('sha256')
      .update(Buffer.concat([this.#hash, data]))
      .digest()
  }

  mix(shared: Uint8Array) {
    // The first 32 bytes salt the next mix, the other 32 are the key. A new key starts counting at
    // 0 again.
    const mixed = Buffer.from(hkdf(Buffer.from(shared), 64, { salt: this.#salt, info: '' }))
    this.#salt = mixed.subarray(0, 32)
    this.#key = mixed.subarray(32)
    this.#count = 0
  }

  encrypt(data: Uint8Array) {
    const encrypted = aesEncryptGCM(data, this.#key, nonce(this.#count++), this.#hash)
    // Both ends hash the encrypted form, which is why `decrypt` notes `data` and not its result.
    this.note(encrypted)
    return encrypted
  }

  decrypt(data: Uint8Array) {
    const decrypted = aesDecryptGCM(data, this.#key, nonce(this.#count++), this.#hash)
    this.note(data)
    return decrypted
  }

  finish() {
    const keys = Buffer.from(hkdf(NOTHING, 64, { salt: this.#salt, info: '' }))
    return { in: keys.subarray(0, 32), out: keys.subarray(32) }
  }
}

function certificates(): Uint8Array {
  const { Details } = proto.CertChain.NoiseCertificate
  const leaf = Details.encode({ serial: 2, issuerSerial: 1, key: server.public }).finish()
  const issuer = Details.encode({ serial: 1, issuerSerial: 0, key: intermediate.public }).finish()
  return proto.CertChain.encode({
    leaf: { details: leaf, signature: Curve.sign(intermediate.private, leaf) },
    intermediate: { details: issuer, signature: Curve.sign(root.private, issuer) },
  }).finish()
}

function nonce(count: number): Buffer {
  const bytes = Buffer.alloc(12)
  // The count fills the last four of twelve bytes: 258 ends in 0, 0, 1, 2.
  bytes.writeUInt32BE(count, 8)
  return bytes
}
