import { asNumber } from '../../../common/json.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import { boxesOf } from '../page/boxes-of.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { findUnseenFields } from './unseen-fields.ts';

const answerMs = 2000;
const mostKnown = 50;
const objectGroup = 'ot-side-cover';

interface Frame {
  id: string;
  session: DevtoolsSession;
}

/**
 * Where a picture of the tab has to be black: left, top, right, bottom, in points of the page. A frame with a secret
 * field in it, or into which nobody can look, is black as a whole, and so is one that is closed to the agent. Nothing while any of it moves.
 */
export async function secretBoxes(open: OpenTab, masked: readonly string[]): Promise<number[][] | undefined> {
  const { cdp, hidden } = open.tab;
  await cdp.ready();
  const sessions = cdp.all();
  const searched = new Set<DevtoolsSession>();
  const search = async (session: DevtoolsSession) => {
    await findUnseenFields(session);
    searched.add(session);
  };
  const others = sessions.filter((session) => session !== cdp);
  await Promise.all([search(cdp), ...others.map((session) => waitAtMost(answerMs, search(session)).catch(() => {}))]);
  const frames = sessions.flatMap((session) => session.worlds.frames.map((id) => ({ id, session })));
  const childrenOf = ({ id }: Frame) => frames.filter((one) => one.session.worlds.parentOf(one.id) === id);
  const placesIn = async ({ session, id }: Frame) => {
    if (!searched.has(session)) throw new Error('a frame hangs');
    const known = hidden.valuesAt(session.siteOf(id)).slice(-mostKnown);
    return session.ask('places', [known, masked], { frame: id, timeoutMs: answerMs });
  };
  const isClean = async (frame: Frame): Promise<boolean> => {
    if (open.closedFrame(frame.session, frame.id) !== undefined) return false;
    const inner = childrenOf(frame);
    const found = await placesIn(frame);
    if (found.boxes.length > 0 || found.frames.length > inner.length) return false;
    return (await Promise.all(inner.map(isClean))).every(Boolean);
  };

  const main = { id: cdp.mainFrame, session: cdp };
  const inner = childrenOf(main);
  const { boxes, frames: shown, isMoving } = await placesIn(main);
  const covered = await Promise.all(
    inner.map(async (frame) => ((await isClean(frame).catch(() => false)) ? [] : boxesOfFrame(cdp, frame.id))),
  );
  void cdp.raw('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
  // One that is in none of our lists may be any of them.
  const all = [...boxes, ...(shown.length > inner.length ? shown : covered).flat()];
  return isMoving && all.length > 0 ? undefined : all;
}

async function boxesOfFrame(cdp: DevtoolsSession, frameId: string): Promise<number[][]> {
  const { backendNodeId } = await cdp.send('DOM.getFrameOwner', { frameId });
  return cdp.callOn(await cdp.element({ backendNodeId: asNumber(backendNodeId) }, objectGroup), boxesOf);
}
