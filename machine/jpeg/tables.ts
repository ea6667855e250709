// The tables that the standard (ITU T.81) suggests. Those of its codes that are made for brightness serve colors, too.

/** From the mean to the finest waves. */
export const zigzag: readonly number[] = Array.from({ length: 64 }, (_, at) => at).sort((one, other) => {
  const [line, next] = [(one >> 3) + (one & 7), (other >> 3) + (other & 7)];
  return line - next || (line % 2 ? one - other : other - one);
});

const brightness = [
  [16, 11, 10, 16, 24, 40, 51, 61],
  [12, 12, 14, 19, 26, 58, 60, 55],
  [14, 13, 16, 24, 40, 57, 69, 56],
  [14, 17, 22, 29, 51, 87, 80, 62],
  [18, 22, 37, 56, 68, 109, 103, 77],
  [24, 35, 55, 64, 81, 104, 113, 92],
  [49, 64, 78, 87, 103, 121, 120, 101],
  [72, 92, 95, 98, 112, 100, 103, 99],
].flat();
const color = [
  [17, 18, 24, 47, 99, 99, 99, 99],
  [18, 21, 26, 66, 99, 99, 99, 99],
  [24, 26, 56, 99, 99, 99, 99, 99],
  [47, 66, 99, 99, 99, 99, 99, 99],
  ...Array.from({ length: 4 }, () => Array<number>(8).fill(99)),
].flat();

/** How coarsely each wave is told, for brightness and for color. `quality`: 1 to 100, as other programs count. */
export function quantTables(quality: number): [number[], number[]] {
  const percent = quality < 50 ? 5000 / quality : 200 - 2 * quality;
  const scaled = (table: number[]) =>
    table.map((step) => Math.min(255, Math.max(1, Math.round((step * percent) / 100))));
  return [scaled(brightness), scaled(color)];
}

/** How many codes there are of 1, 2, … 16 bits, and what they stand for. */
interface Codes {
  counts: readonly number[];
  symbols: Buffer;
}

export const dcCodes: Codes = {
  counts: [0, 1, 5, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0],
  symbols: Buffer.from('000102030405060708090a0b', 'hex'),
};

export const acCodes: Codes = {
  counts: [0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125],
  symbols: Buffer.from(
    [
      '01020300041105122131410613516107227114328191a1082342b1c11552d1f02433627282090a161718191a25262728292a3435363738',
      '393a434445464748494a535455565758595a636465666768696a737475767778797a838485868788898a92939495969798999aa2a3a4a5',
      'a6a7a8a9aab2b3b4b5b6b7b8b9bac2c3c4c5c6c7c8c9cad2d3d4d5d6d7d8d9dae1e2e3e4e5e6e7e8e9eaf1f2f3f4f5f6f7f8f9fa',
    ].join(''),
    'hex',
  ),
};

export function codeTable({ counts, symbols }: Codes): number[] {
  return [...counts, ...symbols];
}

/** For each symbol its code, and above bit 16 how many bits that has. */
export function codesOf({ counts, symbols }: Codes): Int32Array {
  const codes = new Int32Array(256);
  let [code, at] = [0, 0];
  for (const [index, count] of counts.entries()) {
    for (let left = count; left > 0; left--) codes[symbols[at++] as number] = ((index + 1) << 16) | code++;
    code <<= 1;
  }
  return codes;
}
