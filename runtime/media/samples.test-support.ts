import { readFileSync } from 'node:fs';
import { constants, deflateRawSync } from 'node:zlib';
import { mebibyte } from '../../common/sizes.ts';

/** A small file that a real program made; `samples/make.sh` says how. */
export function sample(name: string): Buffer {
  return readFileSync(new URL(`samples/${name}`, import.meta.url));
}

/** What a camera notes: how it was held, and the place. */
export function cameraNote(place: string, turned = 6): Buffer {
  const list = Buffer.from([0x12, 0x01, 3, 0, 1, 0, 0, 0, turned, 0, 0, 0, 0, 0, 0, 0]);
  return Buffer.concat([Buffer.from('II*\0\x08\0\0\0\x01\0', 'latin1'), list, Buffer.from(place)]);
}

/** A JPEG with that note. */
export function photo(place: string): Buffer {
  const plain = sample('picture.jpg');
  const note = Buffer.concat([Buffer.from('Exif\0\0', 'latin1'), cameraNote(place)]);
  return Buffer.concat([plain.subarray(0, 2), Buffer.of(0xff, 0xe1, 0, note.length + 2), note, plain.subarray(2)]);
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

/** A PDF with a page for each text, whose lines are apart. Blanks before a page's text pack to next to nothing. */
export function pdfOf(pages: string[], blankMegabytes = 0): Buffer {
  const blanks = deflateRawSync(Buffer.alloc(mebibyte, ' '), { finishFlush: constants.Z_FULL_FLUSH });
  const font = '<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>';
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, page) => `${3 + 2 * page} 0 R`).join(' ')}]>>`,
    ...pages.flatMap((text, page) => {
      const drawn = deflateRawSync(`BT /F 9 Tf 12 TL 40 800 Td (${text.replaceAll('\n', ")' (")})' ET`);
      const packed = Buffer.concat([Buffer.of(0x78, 0x9c), ...Array(blankMegabytes).fill(blanks), drawn]);
      return [
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources${font}/Contents ${4 + 2 * page} 0 R>>`,
        `<</Filter/FlateDecode/Length ${packed.length}>>stream\n${packed.toString('latin1')}\nendstream`,
      ];
    }),
  ];
  const body = objects.map((object, place) => `${place + 1} 0 obj\n${object}\nendobj\n`).join('');
  return Buffer.from(`%PDF-1.4\n${body}trailer\n<</Root 1 0 R>>\n%%EOF\n`, 'latin1');
}
