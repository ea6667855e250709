import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { SideTab } from '../session/side-tab.ts';

const answerMs = 2000;

/** All that the page and its frames show, piece by piece. One that hangs is left out: a picture has it black. */
export async function shownTexts({ cdp }: SideTab): Promise<string[]> {
  await cdp.ready();
  const frames = cdp.all().flatMap((session) => session.worlds.frames.map((frame) => ({ session, frame })));
  const texts = new Set<string>();
  const read = async ({ session, frame }: (typeof frames)[number]) => {
    for (const text of await session.ask('texts', [], { frame })) texts.add(text);
  };
  await Promise.all(frames.map((one) => waitAtMost(answerMs, read(one)).catch(() => {})));
  return [...texts];
}
