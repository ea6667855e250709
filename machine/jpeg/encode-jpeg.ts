import type { Pixels } from '../png/pixels.ts';
import { acCodes, codesOf, codeTable, dcCodes, quantTables, zigzag } from './tables.ts';

/** Six blocks of 8 × 8 describe 16 × 16 pixels: four of brightness, and one for each part of the color. */
const [blockSide, unitSide] = [8, 16];
const marks = { start: 0xd8, quant: 0xdb, frame: 0xc0, huffman: 0xc4, scan: 0xda, end: 0xd9 };

/** A baseline JPEG, with half the resolution for colors. What is transparent is taken for opaque. */
export function encodeJpeg(picture: Pixels, quality: number): Buffer {
  const { width, height } = picture;
  const [brightness, color] = quantTables(quality);
  const writer = new BlockWriter();
  const [light, blue, red] = [new Plane(brightness), new Plane(color), new Plane(color)];
  const unit = { light: new Float32Array(unitSide ** 2), blue: new Float32Array(64), red: new Float32Array(64) };
  for (let top = 0; top < height; top += unitSide) {
    for (let left = 0; left < width; left += unitSide) {
      readUnit(picture, left, top, unit);
      for (const corner of [0, blockSide, blockSide * unitSide, blockSide * unitSide + blockSide]) {
        light.write(writer, unit.light, corner, unitSide);
      }
      blue.write(writer, unit.blue, 0, blockSide);
      red.write(writer, unit.red, 0, blockSide);
    }
  }
  const [high, low] = [(value: number) => value >> 8, (value: number) => value & 255];
  return Buffer.concat([
    Buffer.of(0xff, marks.start),
    segment(marks.quant, [0, ...zigzag.map((at) => brightness[at] ?? 1), 1, ...zigzag.map((at) => color[at] ?? 1)]),
    segment(marks.frame, [
      8,
      high(height),
      low(height),
      high(width),
      low(width),
      3,
      1,
      0x22,
      0,
      2,
      0x11,
      1,
      3,
      0x11,
      1,
    ]),
    segment(marks.huffman, [0x00, ...codeTable(dcCodes), 0x10, ...codeTable(acCodes)]),
    segment(marks.scan, [3, 1, 0, 2, 0, 3, 0, 0, 63, 0]),
    writer.end(),
    Buffer.of(0xff, marks.end),
  ]);
}

function segment(mark: number, content: number[]): Buffer {
  const length = content.length + 2;
  return Buffer.from([0xff, mark, length >> 8, length & 255, ...content]);
}

interface Unit {
  light: Float32Array;
  blue: Float32Array;
  red: Float32Array;
}

/** Past the edge, the last pixels go on. */
function readUnit({ width, height, channels, pixels }: Pixels, left: number, top: number, unit: Unit): void {
  unit.blue.fill(0);
  unit.red.fill(0);
  for (let row = 0; row < unitSide; row++) {
    const line = Math.min(height - 1, top + row) * width;
    for (let column = 0; column < unitSide; column++) {
      const at = (line + Math.min(width - 1, left + column)) * channels;
      const [red, green, blue] = [pixels[at] as number, pixels[at + 1] as number, pixels[at + 2] as number];
      const light = 0.299 * red + 0.587 * green + 0.114 * blue;
      unit.light[row * unitSide + column] = light - 128;
      // Four pixels share a color.
      const shared = (row >> 1) * blockSide + (column >> 1);
      (unit.blue[shared] as number) += (blue - light) * (0.564 / 4);
      (unit.red[shared] as number) += (red - light) * (0.713 / 4);
    }
  }
}

/** The waves that a block is made of: for each of them, its height at the eight points. */
const waves = Float32Array.from({ length: 64 }, (_, at) => {
  const [wave, point] = [at >> 3, at & 7];
  return (wave === 0 ? Math.SQRT1_2 : 1) * 0.5 * Math.cos(((2 * point + 1) * wave * Math.PI) / 16);
});

/** One of the three parts of a picture. Each block's mean is told by its difference to the last one. */
class Plane {
  readonly #across = new Float32Array(64);
  readonly #steps = new Int32Array(64);
  #last = 0;

  constructor(private readonly quant: readonly number[]) {}

  write(writer: BlockWriter, points: Float32Array, start: number, stride: number): void {
    const [across, steps] = [this.#across, this.#steps];
    for (let row = 0; row < 8; row++) {
      const first = start + row * stride;
      for (let wave = 0; wave < 8; wave++) {
        let sum = 0;
        for (let at = 0; at < 8; at++) sum += (points[first + at] as number) * (waves[wave * 8 + at] as number);
        across[row * 8 + wave] = sum;
      }
    }
    for (let order = 0; order < 64; order++) {
      const place = zigzag[order] as number;
      const [down, column] = [place >> 3, place & 7];
      let sum = 0;
      for (let at = 0; at < 8; at++) sum += (across[at * 8 + column] as number) * (waves[down * 8 + at] as number);
      steps[order] = Math.round(sum / (this.quant[place] as number));
    }
    const mean = steps[0] as number;
    steps[0] = mean - this.#last;
    this.#last = mean;
    writer.write(steps);
  }
}

const [dc, ac] = [codesOf(dcCodes), codesOf(acCodes)];
const [endOfBlock, sixteenZeros] = [0x00, 0xf0];

/** Writes blocks as a stream of bits: short codes for what is frequent. */
class BlockWriter {
  #bytes = Buffer.alloc(1 << 16);
  #length = 0;
  #bits = 0;
  #count = 0;

  /** The 64 steps of a block, in the order of the standard. */
  write(steps: Int32Array): void {
    this.#number(dc, 0, steps[0] as number);
    let zeros = 0;
    for (let at = 1; at < 64; at++) {
      const step = steps[at] as number;
      if (step === 0) {
        zeros++;
        continue;
      }
      for (; zeros > 15; zeros -= 16) this.#code(ac, sixteenZeros);
      this.#number(ac, zeros << 4, step);
      zeros = 0;
    }
    if (zeros > 0) this.#code(ac, endOfBlock);
  }

  end(): Buffer {
    // The last byte is filled up with ones.
    if (this.#count > 0) this.#put(0x7f, 7);
    return this.#bytes.subarray(0, this.#length);
  }

  /** How many bits the number has, then these bits; a negative one is told by its complement. */
  #number(codes: Int32Array, before: number, value: number): void {
    const size = 32 - Math.clz32(Math.abs(value));
    this.#code(codes, before | size);
    if (size > 0) this.#put(value < 0 ? value + (1 << size) - 1 : value, size);
  }

  #code(codes: Int32Array, symbol: number): void {
    const code = codes[symbol] as number;
    this.#put(code & 0xffff, code >> 16);
  }

  #put(bits: number, count: number): void {
    this.#bits = (this.#bits << count) | bits;
    this.#count += count;
    while (this.#count >= 8) {
      this.#count -= 8;
      const byte = (this.#bits >> this.#count) & 255;
      this.#add(byte);
      // Else it would begin a mark.
      if (byte === 255) this.#add(0);
    }
    this.#bits &= (1 << this.#count) - 1;
  }

  #add(byte: number): void {
    if (this.#length === this.#bytes.length) this.#bytes = Buffer.concat([this.#bytes, Buffer.alloc(this.#length)]);
    this.#bytes[this.#length++] = byte;
  }
}
