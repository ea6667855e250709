import type { Look } from '../../../common/in-page/read-things.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import type { SidePage } from '../page/side-page.ts';
import { elementNow, outdated } from './page-element.ts';
import type { Touched } from './touched-element.ts';

const answerMs = 750;
const objectGroup = 'ot-side-seen';

/** Each element of the page is now what its agent is about to read. Points on the page are those of the last picture. */
export async function noteRead({ tab, worker }: OpenTab, look: Look): Promise<void> {
  const reader = look === 'picture' ? pictured(worker) : worker;
  const frames = tab.cdp.all().flatMap((session) => session.worlds.frames.map((frame) => ({ session, frame })));
  const note = ({ session, frame }: (typeof frames)[number]) => session.ask('read', [reader, look], { frame });
  // A frame that hangs shows nothing either.
  await Promise.all(frames.map((one) => waitAtMost(answerMs, note(one)).catch(() => {})));
}

/** The agent was shown these elements, and nothing else of the page. */
export async function noteSeen(open: OpenTab, refs: readonly string[]): Promise<void> {
  const see = async (ref: string) => {
    const { session, objectId } = await elementNow(open, ref, objectGroup);
    await session.callOn(objectId, seesThing, open.worker);
  };
  await Promise.allSettled(refs.map(see));
  for (const session of open.tab.cdp.all()) {
    void session.raw('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
  }
}

/** Fails when something else lies at a point than in the agent's last picture of the page. */
export async function requirePictured({ worker }: OpenTab, { session, objectId, touch }: Touched): Promise<void> {
  const at = touch.click?.at;
  if (!at || (await session.callOn(objectId, liesStill, pictured(worker), at))) return;
  throw outdated('at this point');
}

function pictured(worker: string): string {
  return `${worker} picture`;
}

/** These run in the page. */
function seesThing(element: Element | null, reader: string): void {
  if (element) (globalThis as unknown as { __otSide: SidePage }).__otSide.sees(reader, element);
}

function liesStill(element: Element | null, reader: string, at: { x: number; y: number }): boolean {
  const page = (globalThis as unknown as { __otSide: SidePage }).__otSide;
  return element === null || page.liesStill(reader, element, at);
}
