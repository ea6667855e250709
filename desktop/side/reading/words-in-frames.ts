import type { FrameWords } from '../../../common/browser/element-facts.ts';
import { readFrames } from '../../../common/browser/read-frames.ts';
import { frameReading, frameWords, isSeenFrame } from '../../../common/in-page/frame-words.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';

const script = pageScript(frameWords, frameReading);

/** Of all pages in the tab but the one with this address. */
export function wordsInFrames(cdp: DevtoolsSession, address: string, objectGroup: string): Promise<FrameWords[]> {
  const parents = new Map(
    cdp
      .all()
      .flatMap(({ worlds }) => [
        ...[...worlds.moved].filter(([frame]) => !cdp.sessionOf(frame)),
        ...worlds.frames.map((frame): [string, string] => [frame, worlds.parentOf(frame)]),
      ]),
  );
  const isSeen = async (frameId: string): Promise<boolean> => {
    const parent = parents.get(frameId);
    if (!parent) return true;
    const outer = cdp.sessionOf(parent);
    if (!outer) return false;
    const { backendNodeId } = await outer.send('DOM.getFrameOwner', { frameId });
    const owner = await outer.element({ backendNodeId: asNumber(backendNodeId) }, objectGroup, parent);
    return (await outer.callOn(owner, isSeenFrame)) && isSeen(parent);
  };
  const frames = [...parents.keys()].map((frame) => {
    const session = cdp.sessionOf(frame);
    const words = async () => {
      const { text, takesCard } = asObject(await session?.inWorld(script, { frame }));
      return typeof text === 'string' ? { text, takesCard: takesCard === true } : null;
    };
    return { address: session?.worlds.urlOf(frame) ?? '', words, isSeen: () => isSeen(frame) };
  });
  return readFrames(frames.filter((frame) => frame.address !== address));
}
