import { isDeepStrictEqual } from 'node:util';
import type { DescribedStep } from '../../../common/browser/side-answer.ts';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { formHosts } from '../../../common/in-page/form-hosts.ts';
import { hasKeyboard } from '../../../common/in-page/has-keyboard.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { SidePage } from '../page/side-page.ts';
import { elementOf, type PageElement } from '../reading/page-element.ts';
import { touchedBy } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import type { Hand } from './hand.ts';
import type { StepContext } from './step-context.ts';
import { writeInto } from './write-into.ts';

type Field = Pick<PageElement, 'session' | 'frame'>;

const movedText =
  'The field or its form went to another site, or to another place on the page meanwhile; nothing was entered. Take a new snapshot.';
const plainFieldText =
  'This field shows what is typed, and stored passwords and card data go into secret fields only; nothing was entered. I look for the field that the page means for it, or ask the person to enter it.';
const noFieldText = 'A stored secret goes into a field that takes text, and this is none; nothing was entered.';

/** The hosts that get what the step enters; empty when nobody can say, as while the page asks something itself. */
export async function receiverOf(
  { open, group }: Pick<StepContext, 'open' | 'group'>,
  { ref, named }: Pick<SideStep, 'ref' | 'named'>,
): Promise<Pick<DescribedStep, 'host' | 'formHosts'>> {
  const { tab } = open;
  const nobody = { host: '', formHosts: [] };
  if (tab.dialog) return nobody;
  const field = ref === undefined ? await touchedBy(tab.cdp, {}, group) : await elementOf(open, ref, group, named);
  if (!field) return nobody;
  return { host: hostOf(field), formHosts: await field.session.callOn(field.objectId, formHosts) };
}

/**
 * Puts a stored value into a field of the host that may have it, in one go and without the keyboard, which another frame
 * could take away meanwhile.
 */
export async function enterStored(
  hand: Hand,
  { ref = '', value = '' }: SideStep,
  secret: NonNullable<SideStep['secret']>,
) {
  const { tab } = hand;
  const field = await hand.until(hand.element(ref));
  const { session, frame, objectId } = field;
  const hosts = await hand.until(session.callOn(objectId, formHosts));
  if (hostOf(field) !== secret.host || !isDeepStrictEqual(hosts, secret.formHosts)) throw new SideError(movedText);
  await hand.checkGrounds();
  hand.acts();
  const covers = secret.care !== 'shown';
  if (covers) tab.hidden.learnStored(value, session.siteOf(frame));
  const entered = session.callOn(objectId, enterCovered, secret.care, writeInto, {
    text: value,
    replaces: true,
    hasKeyboard,
  });
  hand.isDone = true;
  const done = await hand.until(entered);
  if (done !== 'entered') throw new SideError(done === 'plain' ? plainFieldText : noFieldText);
}

/** A frame without an address may have been written by a site that is not its parent's. */
function hostOf({ session, frame }: Field): string {
  const { worlds } = session;
  const url = worlds.urlOf(frame);
  return urlHost(url === 'about:srcdoc' ? session.siteOf(frame) : url);
}

/** Runs in the page. */
function enterCovered(
  field: Element | null,
  care: string,
  write: typeof writeInto,
  given: Parameters<typeof writeInto>[1],
): 'entered' | 'plain' | 'no field' {
  const { __otSide: page } = globalThis as unknown as { __otSide: SidePage };
  if (care === 'secret-field' && !page.judge(field).isSecret) return 'plain';
  if (field && care !== 'shown') page.cover(field);
  const written = write(field, given);
  if (field && care !== 'shown') page.cover(field);
  return written === 'written' ? 'entered' : 'no field';
}
