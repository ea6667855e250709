/** Takes a voice from 24 to 16 kHz as it comes: two samples for each three, without any delay. */
export class PcmResampler {
  #carry: number[] = [];
  #last = 0;

  push(pcm: Uint8Array): Uint8Array<ArrayBuffer> {
    const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.length);
    const samples = this.#carry;
    for (let at = 0; at + 1 < pcm.length; at += 2) samples.push(view.getInt16(at, true));
    const groups = Math.floor(samples.length / 3);
    const output = new DataView(new ArrayBuffer(4 * groups));
    for (let group = 0; group < groups; group++) {
      const a = samples[3 * group] ?? 0;
      const b = samples[3 * group + 1] ?? 0;
      const c = samples[3 * group + 2] ?? 0;
      output.setInt16(4 * group, Math.round((this.#last + 2 * a + b) / 4), true);
      output.setInt16(4 * group + 2, Math.round((b + c) / 2), true);
      this.#last = c;
    }
    this.#carry = samples.slice(3 * groups);
    return new Uint8Array(output.buffer);
  }
}
