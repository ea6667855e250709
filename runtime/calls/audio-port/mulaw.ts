// G.711 μ-law, the sound of telephones: 8,000 bytes a second. The rest of the calls has 16-bit PCM at 24 kHz.

import { clamp } from '../../../common/clamp.ts';

const bias = 132;
const loudest = 32_635;

/** Each sample is the mean of three. */
export class MulawDown {
  #carry: number[] = [];

  push(pcm: Uint8Array): Uint8Array<ArrayBuffer> {
    const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.length);
    const samples = this.#carry;
    for (let at = 0; at + 1 < pcm.length; at += 2) samples.push(view.getInt16(at, true));
    const bytes = new Uint8Array(Math.floor(samples.length / 3));
    for (let at = 0; at < bytes.length; at++) {
      const [a = 0, b = 0, c = 0] = samples.slice(3 * at, 3 * at + 3);
      bytes[at] = encode(Math.round((a + b + c) / 3));
    }
    this.#carry = samples.slice(3 * bytes.length);
    return bytes;
  }
}

/** Three samples lead from each one to the next. */
export class MulawUp {
  #last = 0;

  push(mulaw: Uint8Array): Uint8Array<ArrayBuffer> {
    const pcm = new DataView(new ArrayBuffer(6 * mulaw.length));
    for (const [place, byte] of mulaw.entries()) {
      const next = decode(byte);
      for (let step = 1; step <= 3; step++) {
        const sample = this.#last + ((next - this.#last) * step) / 3;
        pcm.setInt16(6 * place + 2 * (step - 1), Math.round(sample), true);
      }
      this.#last = next;
    }
    return new Uint8Array(pcm.buffer);
  }
}

function encode(sample: number): number {
  const size = clamp(Math.abs(sample), 0, loudest) + bias;
  const exponent = 24 - Math.clz32(size);
  const mantissa = (size >> (exponent + 3)) & 15;
  return ~((sample < 0 ? 128 : 0) | (exponent << 4) | mantissa) & 255;
}

function decode(byte: number): number {
  const bits = ~byte & 255;
  const size = ((((bits & 15) << 3) + bias) << ((bits >> 4) & 7)) - bias;
  return bits & 128 ? -size : size;
}
