import { mebibyte } from '../../../common/sizes.ts';
import { readInput } from './ask-job.ts';

const boxHead = 16;
const maxIndexBytes = 16 * mebibyte;

/** Of an MP4 whose picture it cannot decode the engine plays the sound, as if there were nothing else. */
export async function hasPictureTrack(): Promise<boolean> {
  for (let at = 0; ; ) {
    const head = await readInput(at, at + boxHead - 1).catch(() => undefined);
    if (head?.size !== boxHead) return false;
    const view = new DataView(await head.arrayBuffer());
    const length = view.getUint32(0) === 1 ? Number(view.getBigUint64(8)) : view.getUint32(0);
    if (length < 8) return false;
    if ((await head.slice(4, 8).text()) === 'moov') {
      const index = await readInput(at, at + Math.min(length, maxIndexBytes) - 1);
      return /hdlr.{8}vide/s.test(await index.text());
    }
    at += length;
  }
}
