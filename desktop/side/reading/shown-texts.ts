import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { OpenTab } from '../guard/open-tab.ts';

const answerMs = 2000;

/**
 * All that the page and its frames show, piece by piece, for the runtime alone: it looks for what the vault holds. Frames that hang or are closed to the agent are left out: a picture
 * has them black.
 */
export async function shownTexts(open: OpenTab): Promise<ToldText> {
  const { cdp } = open.tab;
  await cdp.ready();
  const frames = cdp
    .all()
    .flatMap((session) => session.worlds.frames.map((frame) => ({ session, frame })))
    .filter(({ session, frame }) => open.closedFrame(session, frame) === undefined);
  const texts = new Set<string>();
  const read = async ({ session, frame }: (typeof frames)[number]) => {
    for (const text of await session.ask('texts', [], { frame })) texts.add(text);
  };
  await Promise.all(frames.map((one) => waitAtMost(answerMs, read(one)).catch(() => {})));
  return retold(() => JSON.stringify([...texts]));
}
