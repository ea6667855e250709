import { readFileSync } from 'node:fs';
import { deflateRawSync } from 'node:zlib';

/** A small file that a real program made; `samples/make.sh` says how. */
export function sample(name: string): Buffer {
  return readFileSync(new URL(`samples/${name}`, import.meta.url));
}

/** The file cut off at so many places, and with a bit flipped at each of them. */
export function* damaged(bytes: Buffer, places: number): Generator<Buffer> {
  for (let place = 0; place < places; place++) {
    // Denser towards both ends, where headers and directories are.
    const at = Math.floor(((1 - Math.cos((Math.PI * place) / places)) / 2) * bytes.length);
    const flipped = Buffer.from(bytes);
    flipped[at] = flipped.readUInt8(at) ^ (1 << (place % 8));
    yield bytes.subarray(0, at);
    yield flipped;
  }
}

/** An archive of one entry, which claims to hold ten bytes whatever it holds. */
export function lyingZip(name: string, content: string): Buffer {
  const data = deflateRawSync(content);
  const [local, directory, end] = [Buffer.alloc(30), Buffer.alloc(46), Buffer.alloc(22)];
  local.write('PK\x03\x04');
  directory.write('PK\x01\x02');
  directory.writeUInt16LE(8, 10);
  directory.writeUInt32LE(data.length, 20);
  directory.writeUInt32LE(10, 24);
  directory.writeUInt16LE(name.length, 28);
  end.write('PK\x05\x06');
  end.writeUInt16LE(1, 10);
  end.writeUInt32LE(directory.length + name.length, 12);
  end.writeUInt32LE(local.length + data.length, 16);
  return Buffer.concat([local, data, directory, Buffer.from(name), end]);
}
