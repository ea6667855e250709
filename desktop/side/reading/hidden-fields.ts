import type { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import { HiddenValues } from '../../../common/browser/hidden-values.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { SidePage } from '../page/side-page.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import type { PageNode } from './page-node.ts';

const answerMs = 750;
const objectGroup = 'ot-side-fields';
const atOnce = 50;

/** Learns what stands in the secret fields of all frames, and says whether there is anything. One that hangs is left out. */
export async function learnHidden(cdp: DevtoolsSession, hidden: HiddenBySite): Promise<boolean> {
  await cdp.ready();
  const frames = cdp.all().flatMap((session) => session.worlds.frames.map((frame) => ({ session, frame })));
  let hasAny = false;
  const read = async ({ session, frame }: (typeof frames)[number]) => {
    const values = await session.ask('secrets', [], { frame });
    hidden.learn(values, session.siteOf(frame));
    hasAny ||= values.length > 0;
  };
  await Promise.all(frames.map((one) => waitAtMost(answerMs, read(one)).catch(() => {})));
  return hasAny;
}

/**
 * Marks the fields of an outline into which nobody may see, wherever the page keeps them. Gives what stands in those that
 * only may be secret: what is around a field can say it again.
 */
export async function markSecrets(root: PageNode, hidden: HiddenBySite): Promise<HiddenValues> {
  const fields = fieldsIn(root, false);
  const doubtful = new HiddenValues();
  for (let at = 0; at < fields.length; at += atOnce) {
    await Promise.all(
      fields.slice(at, at + atOnce).map(async (field) => {
        const judged = await judge(field).catch(() => undefined);
        if (judged?.value) hidden.learn([judged.value], field.of.page[0] ?? '');
        if (judged?.isSecret === false) return;
        field.isSecret = true;
        doubtful.learn([field.value]);
      }),
    );
  }
  const sessions = new Set(fields.map(({ of }) => of.session));
  for (const session of sessions) void session.raw('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
  return doubtful;
}

/** Whatever holds a text that somebody wrote or chose. */
function fieldsIn(node: PageNode, isWritten: boolean): PageNode[] {
  const { value, properties, element, role } = node;
  const isEditable = properties.has('editable');
  const isField = element !== undefined && role !== 'statictext' && !isWritten && (isEditable || value !== '');
  const within = (node.children ?? []).flatMap((child) => fieldsIn(child, isEditable));
  return isField ? [node, ...within] : within;
}

async function judge({ element, of: { session, frame } }: PageNode) {
  const field = await session.element({ backendNodeId: element }, objectGroup, frame);
  return session.callOn(field, (one) => (globalThis as unknown as { __otSide: SidePage }).__otSide.judge(one));
}
