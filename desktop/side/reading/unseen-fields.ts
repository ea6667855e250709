import { writtenFields } from '../../../common/in-page/secret-keeper.ts';
import { asNumber } from '../../../common/json.ts';
import type { SidePage } from '../page/side-page.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { useDomain } from '../session/use-domain.ts';

const mostFields = 500;
const objectGroup = 'ot-side-unseen';

/** Some components keep their fields from all scripts. The browser's tools find them, and our script remembers them. */
export async function findUnseenFields(session: DevtoolsSession): Promise<void> {
  const release = await useDomain(session, 'DOM');
  try {
    await session.raw('DOM.getDocument', { depth: 0 });
    const { searchId, resultCount } = await session.raw('DOM.performSearch', { query: writtenFields });
    const toIndex = asNumber(resultCount) ?? 0;
    const { frames } = session.worlds;
    const seen = await Promise.all(frames.map((frame) => session.ask('fields', [], { frame }).catch(() => 0)));
    if (toIndex <= seen.reduce((sum, count) => sum + count, 0)) return;
    if (toIndex > mostFields) throw new Error(`more than ${mostFields} fields to check`);
    const { nodeIds } = await session.raw('DOM.getSearchResults', { searchId, fromIndex: 0, toIndex });
    const isFieldOf = async (nodeId: number, frame: string) => {
      const field = await session.element({ nodeId }, objectGroup, frame);
      return session.callOn(field, (one) => (globalThis as unknown as { __otSide: SidePage }).__otSide.addUnseen(one));
    };
    // Whose field it is, only the frames themselves know, and a frame may see nothing of another one's.
    const told = (nodeIds as number[]).map((nodeId) => {
      const asked = frames.map((frame) => isFieldOf(nodeId, frame).catch(() => false));
      return Promise.all(asked).then((answers) => answers.includes(true));
    });
    if (!(await Promise.all(told)).every(Boolean)) throw new Error('a field could not be reached');
  } finally {
    release();
    void session.raw('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
  }
}
