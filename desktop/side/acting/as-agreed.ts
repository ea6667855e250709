import type { AgreedFacts, PageFacts } from '../../../common/browser/element-facts.ts';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { describeElement, guardElement, type StepAim, touchedPage } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import type { Hand } from './hand.ts';

/**
 * Takes the step only while the page says what the person read. A press that begins when it no longer does is swallowed in
 * the page. A step that nobody had to be asked about is taken only on the page where that was found.
 */
export async function asAgreed(
  hand: Hand,
  { expect: agreed, judgedOn }: Pick<SideStep, 'expect' | 'judgedOn'>,
  aim: StepAim,
  act: () => Promise<void>,
): Promise<void> {
  await hand.checkGrounds();
  await hand.checkReach(aim);
  if (judgedOn) await checkPage(hand, judgedOn, aim);
  if (!agreed) return act();
  const { cdp } = hand.tab;
  await hand.until(hand.arrived);
  const guard = await hand.until(guardElement(cdp, aim, agreed));
  let refused = guard ? guard.refused : true;
  if (guard) {
    // A page that asks something ends it when it goes on.
    let ended: Promise<boolean> | undefined;
    try {
      if (!refused) await act();
    } finally {
      ended = guard.end();
    }
    refused = await hand.until(ended);
  }
  if (refused) throw changedError(agreed, await hand.until(describeElement(cdp, aim).catch(() => null)));
}

async function checkPage(hand: Hand, judged: PageFacts, aim: StepAim): Promise<void> {
  await hand.until(hand.arrived);
  const found = await hand.until(touchedPage(hand.tab.cdp, aim));
  if (found?.address === judged.address && found.loadedAt === judged.loadedAt) return;
  const text = 'Another page came to where this step would have gone – nothing was done. Take a new snapshot.';
  throw new SideError(text, { unjudged: true });
}

export function changedError(agreed: AgreedFacts, found: AgreedFacts | null): SideError {
  const named = (facts: AgreedFacts) => JSON.stringify(`${facts.role ?? ''} ${facts.name ?? ''}`.trim());
  const [was, is] = [named(agreed), found ? named(found) : 'nothing'];
  const change = was === is ? 'the text, whom it goes to or the amount changed' : `it was ${was}, it is ${is}`;
  return new SideError(
    `The element is not what the person agreed to any more (${change}) – nothing was done. Take a new snapshot and ask again.`,
  );
}
