import { acCodes, codesOf, dcCodes } from './tables.ts';

const [dc, ac] = [codesOf(dcCodes), codesOf(acCodes)];
const [endOfBlock, sixteenZeros] = [0x00, 0xf0];

/** Writes blocks as a stream of bits: short codes for what is frequent. */
export class BlockWriter {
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
