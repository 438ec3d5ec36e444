import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { handleAttachmentProtocol } from './attachments.ts'

const folder = mkdtempSync(join(tmpdir(), 'tarvio-attachments-'))
after(() => rmSync(folder, { recursive: true }))
writeFileSync(join(folder, 'draft:Ab 1'), 'file')
writeFileSync(join(folder, 'draft:Ab 1.thumb.jpg'), 'thumbnail')

const answers = [
  { url: 'tarvio-attachment://draft%3AAb/1', type: 'application/octet-stream', body: 'file' },
  { url: 'tarvio-attachment://draft%3AAb/1/thumb', type: 'image/jpeg', body: 'thumbnail' },
  { url: 'tarvio-attachment://draft%3AAb', type: 'text/plain', body: 'Not found' },
  { url: 'tarvio-attachment://draft%3AAb/2', type: 'text/plain', body: 'Not found', logged: /ENOENT/ },
  { url: 'tarvio-attachment://draft%3AAb/..%2F..%2Fkey', type: 'text/plain', body: 'Not found', logged: /escapes/ },
  { url: 'tarvio-attachment://a/%', type: 'text/plain', body: 'Not found', logged: /malformed/ },
]

for (const { url, type, body, logged } of answers) {
  test(`${url} answers ${type}: ${body}`, async () => {
    const log: string[] = []
    const file = await handleAttachmentProtocol(url, {
      attachmentFilePath(ownerId, attachmentId, thumbnail) {
        if (attachmentId.includes('..')) throw new Error('attachment path escapes container')
        return join(folder, `${ownerId} ${attachmentId}${thumbnail ? '.thumb.jpg' : ''}`)
      },
      logMain: (message) => log.push(message),
    })
    assert.equal(file.status, body === 'Not found' ? 404 : 200)
    assert.equal(file.type, type)
    assert.equal(Buffer.from(file.body).toString(), body)
    assert.match(log.join(), logged ?? /^$/)
  })
}
