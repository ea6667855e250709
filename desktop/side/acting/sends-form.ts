import type { SideStep } from '../../../common/browser/side-request.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { type FormWatch, keptBackText, watchForms } from '../../../common/in-page/kept-back-form.ts';
import { elementOf } from '../reading/page-element.ts';
import { type StepAim, touchedBy } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import type { Hand } from './hand.ts';

/** Takes a press, which fails where the browser keeps the form back that it would send. */
export async function sendsForm(
  hand: Hand,
  { ref, x, y }: Pick<SideStep, 'ref' | 'x' | 'y'>,
  act: () => Promise<void>,
): Promise<void> {
  const { tab, context, named } = hand;
  const { open, group } = context;
  const aim: StepAim = x === undefined || y === undefined ? {} : { point: { x, y } };
  const look = async () => {
    const pressed = await (ref === undefined ? touchedBy(tab.cdp, aim, group) : elementOf(open, ref, group, named));
    const watch = await pressed?.session.objectOf(pressed.objectId, watchForms, elementName);
    return pressed && watch ? { session: pressed.session, watch } : undefined;
  };
  // What is wrong with the element, the press itself says.
  const found = await hand.until(look().catch(() => undefined));
  await act();
  if (!found) return;
  // A page that went on to the next one has sent it.
  const kept = found.session.callOn(found.watch, (one) => (one as unknown as FormWatch).end()).catch(() => []);
  const problem = keptBackText(await hand.until(kept));
  if (problem) throw new SideError(problem);
}
