// What the disks, the wire and one core on each side can do with files: nothing but to read, hash, seal and send them, and
// to open, write and hash them in another process.
import { createCipheriv, createHash } from 'node:crypto';
import { once } from 'node:events';
import { closeSync, mkdirSync, openSync, readdirSync, readSync } from 'node:fs';
import { connect } from 'node:net';
import { mebibyte } from '../common/sizes.ts';
import { timeOf } from './measure.ts';
import { withBareServer } from './with-runtime.ts';

const key = Buffer.alloc(32, 7);

/** Each frame: its length, a letter for what it holds, the sealed bytes and their tag. */
const receiver = `const { createDecipheriv, createHash } = require('node:crypto');
  const { closeSync, openSync, writeSync } = require('node:fs');
  const server = require('node:net').createServer((socket) => {
    let [count, file, hash, length, chunks] = [0, 0, undefined, 0, []];
    const take = (frame) => {
      const opening = createDecipheriv('aes-256-gcm', Buffer.alloc(32, 7), Buffer.alloc(12, String(count++)));
      opening.setAuthTag(frame.subarray(-16));
      const bytes = opening.update(frame.subarray(5, -16));
      opening.final();
      const kind = String.fromCharCode(frame[4]);
      if (kind === 'n') [file, hash] = [openSync(process.argv[1] + '/' + bytes, 'w'), createHash('sha256')];
      else if (kind === 'b') writeSync(file, bytes), hash.update(bytes);
      else if (kind === 'e') closeSync(file), hash.digest().equals(bytes) || process.exit(1);
      else socket.end('done');
    };
    socket.on('data', (chunk) => {
      chunks.push(chunk);
      length += chunk.length;
      for (;;) {
        if (length >= 4 && chunks[0].length < 4) chunks = [Buffer.concat(chunks)];
        const size = length >= 4 ? chunks[0].readUInt32BE() : Infinity;
        if (length < size) return;
        const all = chunks.length > 1 ? Buffer.concat(chunks) : chunks[0];
        take(all.subarray(0, size));
        [length, chunks] = [length - size, [all.subarray(size)]];
      }
    });
  });
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

/** The milliseconds that it takes to bring the files of one folder into another. */
export function bareTransfer(from: string, to: string): Promise<number> {
  mkdirSync(to);
  return withBareServer([receiver, to], ({ port }) =>
    timeOf(async () => {
      const socket = connect({ port, host: '127.0.0.1' });
      const done = once(socket, 'data');
      let count = 0;
      const send = async (kind: string, bytes: Uint8Array | string) => {
        const sealing = createCipheriv('aes-256-gcm', key, Buffer.alloc(12, String(count++)));
        const sealed = sealing.update(bytes);
        sealing.final();
        const head = Buffer.alloc(5, kind);
        head.writeUInt32BE(5 + sealed.length + 16);
        if (!socket.write(Buffer.concat([head, sealed, sealing.getAuthTag()]))) await once(socket, 'drain');
      };
      const piece = Buffer.alloc(mebibyte);
      for (const name of readdirSync(from)) {
        const [file, hash] = [openSync(`${from}/${name}`, 'r'), createHash('sha256')];
        await send('n', name);
        for (let length = readSync(file, piece); length > 0; length = readSync(file, piece)) {
          hash.update(piece.subarray(0, length));
          await send('b', piece.subarray(0, length));
        }
        closeSync(file);
        await send('e', hash.digest());
      }
      await send('.', '');
      await done;
    }),
  );
}
