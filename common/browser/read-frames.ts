import { waitAtMost } from '../time/wait-at-most.ts';
import type { FrameText, FrameWords } from './element-facts.ts';

/** A frame, as whoever drives the browser reaches it. */
export interface ReachedFrame {
  address: string;
  /** What `frameWords` says there. */
  words(): Promise<FrameText | null>;
  /** What `isSeenFrame` says of the element around it, and of those further out. Fails when the frame is gone. */
  isSeen(): Promise<boolean>;
}

const answerMs = 500;

/** Many shops have the bill, or the card, in a frame. One that tells nothing is named all the same, unless nobody sees it. */
export async function readFrames(frames: readonly ReachedFrame[]): Promise<FrameWords[]> {
  const read = frames.map(async ({ address, words, isSeen }): Promise<FrameWords[]> => {
    const found = await soon(words).catch(() => null);
    if (found) {
      const { text, takesCard } = found;
      return text || takesCard ? [{ address, text, ...(takesCard && { takesCard }) }] : [];
    }
    const isUnseen = (await soon(isSeen).catch(() => false)) === false;
    return isUnseen ? [] : [{ address, text: null }];
  });
  return (await Promise.all(read)).flat();
}

/** Nothing when the page takes longer. */
async function soon<Answer>(ask: () => Promise<Answer>): Promise<Answer | undefined> {
  let answer: Answer | undefined;
  const asked = ask().then((given) => {
    answer = given;
  });
  await waitAtMost(answerMs, asked);
  return answer;
}
