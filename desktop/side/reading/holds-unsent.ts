import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { SideTab } from '../session/side-tab.ts';

/** One that hangs cannot ask either. */
const answerMs = 1000;

/** Whether a frame of the page would ask the person before they leave it. */
export async function holdsUnsent({ cdp, dialog }: Pick<SideTab, 'cdp' | 'dialog'>): Promise<boolean> {
  if (dialog) return dialog.type === 'beforeunload';
  let holds = false;
  const ask = async (session: typeof cdp, frame: string) => {
    holds ||= await session.ask('unsent', [], { frame, timeoutMs: answerMs }).catch(() => false);
  };
  const frames = cdp.all().flatMap((session) => session.worlds.frames.map((frame) => ask(session, frame)));
  await waitAtMost(answerMs, Promise.all(frames));
  return holds;
}
