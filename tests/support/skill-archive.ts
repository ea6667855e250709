import { deflateRawSync } from 'node:zlib';

/** A text, or one with a Unix file mode or a stated size of its own. */
type Packed = string | { text: string; mode?: number; size?: number };

/** A ZIP archive with whatever names it is given. It holds no checksums. */
export function skillArchive(files: Record<string, Packed>): Buffer {
  const [locals, directory]: [Buffer[], Buffer[]] = [[], []];
  for (const [path, given] of Object.entries(files)) {
    const { text, mode = 0, size = Buffer.byteLength(text) } = typeof given === 'string' ? { text: given } : given;
    const [name, packed] = [Buffer.from(path), deflateRawSync(text)];
    const [local, header] = [record('PK\x03\x04', 30), record('PK\x01\x02', 46)];
    local.writeUInt16LE(name.length, 26);
    header.writeUInt16LE(8, 10);
    header.writeUInt32LE(packed.length, 20);
    header.writeUInt32LE(size, 24);
    header.writeUInt16LE(name.length, 28);
    header.writeUInt16LE(mode, 40);
    header.writeUInt32LE(Buffer.concat(locals).length, 42);
    locals.push(local, name, packed);
    directory.push(header, name);
  }
  const end = record('PK\x05\x06', 22);
  end.writeUInt16LE(Object.keys(files).length, 10);
  end.writeUInt32LE(Buffer.concat(directory).length, 12);
  end.writeUInt32LE(Buffer.concat(locals).length, 16);
  return Buffer.concat([...locals, ...directory, end]);
}

function record(mark: string, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  bytes.write(mark, 'latin1');
  return bytes;
}
