import { wavHead, wavHeadBytes } from '../../../../common/sound/wav.ts';
import { minuteMs } from '../../../../common/time/durations.ts';

/** An upload takes 20 MB, which is a little more. */
const longestMs = 10 * minuteMs;

/** Makes few recordings of many. All are WAV files with the same rate. */
export function joinRecordings<Recording extends { ms: number; blob: Blob }>(pieces: readonly Recording[]) {
  const groups: Recording[][] = [];
  let ms = 0;
  for (const piece of pieces) {
    ms += piece.ms;
    const group = groups.at(-1);
    if (group && ms <= longestMs) group.push(piece);
    else {
      groups.push([piece]);
      ms = piece.ms;
    }
  }
  return groups.flatMap((group) => {
    const [first] = group;
    if (!first || group.length === 1) return group;
    const sounds = group.map(({ blob }) => blob.slice(wavHeadBytes));
    const head = wavHead(sounds.reduce((sum, { size }) => sum + size, 0));
    return {
      ...first,
      stored: undefined,
      ms: group.reduce((sum, piece) => sum + piece.ms, 0),
      blob: new Blob([head, ...sounds], { type: first.blob.type }),
    };
  });
}
