import { asObjects } from '../../../common/json.ts';
import { SideError } from '../session/side-error.ts';
import type { Hand } from './hand.ts';

const sendsAgain =
  'This page is the answer to a form, and loading it again would send the form again. Open its address instead.';

export async function goThroughHistory(hand: Hand, by: 1 | -1): Promise<void> {
  const { cdp } = hand.tab;
  const { currentIndex, entries } = await hand.until(cdp.send('Page.getNavigationHistory'));
  const entry = asObjects(entries)[Number(currentIndex) + by];
  if (!entry) throw new SideError(`There is no page to go ${by === 1 ? 'forward' : 'back'} to.`);
  hand.acts();
  hand.isDone = true;
  await hand.until(cdp.send('Page.navigateToHistoryEntry', { entryId: entry.id }));
}

export async function reload(hand: Hand): Promise<void> {
  const { cdp, answersForm } = hand.tab;
  if (answersForm) throw new SideError(sendsAgain);
  hand.acts();
  hand.isDone = true;
  await hand.until(cdp.send('Page.reload'));
}
