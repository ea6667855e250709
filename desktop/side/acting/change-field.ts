import type { AgreedFacts } from '../../../common/browser/element-facts.ts';
import { guardPress } from '../../../common/in-page/guard-press.ts';
import { pageParts, readTouched } from '../../../common/in-page/touched-element.ts';
import type { PageElement } from '../reading/page-element.ts';
import { changedError } from './as-agreed.ts';
import type { Hand } from './hand.ts';

type Change<Given, Result> = (element: Element | null, given: Given) => Result;

/** Has the page change a field, in the same breath in which it is seen to be what was agreed to. */
export async function changeField<Given, Result>(
  hand: Hand,
  { session, objectId }: Pick<PageElement, 'session' | 'objectId'>,
  agreed: AgreedFacts | undefined,
  change: Change<Given, Result>,
  given: Given,
): Promise<Awaited<Result>> {
  await hand.checkGrounds();
  hand.acts();
  hand.isDone = true;
  if (!agreed) return hand.until(session.callOn(objectId, change, given));
  const run = session.callOn(objectId, changeIfAgreed, change, given, agreed, guardPress, readTouched, pageParts);
  const { done, found } = await hand.until(run);
  if (found !== undefined) throw changedError(agreed, found);
  return done as Awaited<Result>;
}

/** Runs in the page. */
function changeIfAgreed<Given, Result>(
  element: Element | null,
  change: Change<Given, Result>,
  given: Given,
  agreed: AgreedFacts,
  guard: typeof guardPress,
  read: typeof readTouched,
  page: typeof pageParts,
): { done?: Result; found?: AgreedFacts | null } {
  const facts = () => read(element, {}, page);
  if (guard(facts, agreed).end()) return { found: facts() };
  return { done: change(element, given) };
}
