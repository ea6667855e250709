import type { AgreedFacts } from '../../../common/browser/element-facts.ts';
import { guardPress, type PressGuard } from '../../../common/in-page/guard-press.ts';
import { guardTouched, pageParts, readTouched } from '../../../common/in-page/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import type { Hand } from './hand.ts';
import type { Touched } from './touched.ts';

/**
 * Takes the step only while the page says what the person read. A press that begins when it no longer does is swallowed in
 * the page.
 */
export async function asAgreed(
  hand: Hand,
  agreed: AgreedFacts | undefined,
  find: () => Promise<Touched | undefined>,
  act: () => Promise<void>,
): Promise<void> {
  if (!agreed) return act();
  await hand.until(hand.arrived);
  const touched = await hand.until(find());
  const facts = [agreed, readTouched, guardPress, pageParts] as const;
  const guard =
    touched && (await hand.until(touched.session.objectOf(touched.objectId, guardTouched, touched.touch, ...facts)));
  if (!guard) throw changedError(agreed, undefined);
  const { session, objectId, touch } = touched;
  // A page that was left took the guard along; one that asks something ends it when it goes on.
  const end = () => session.callOn(guard, endGuard).catch(() => false);
  const refuse = async () => {
    const found = await session.callOn(objectId, readTouched, touch, pageParts).catch(() => undefined);
    throw changedError(agreed, found ?? undefined);
  };
  if (await hand.until(session.callOn(guard, isRefused))) {
    await end();
    await refuse();
  }
  let refused: Promise<boolean> | undefined;
  try {
    await act();
  } finally {
    refused = end();
  }
  if (await hand.until(refused)) await refuse();
}

export function changedError(agreed: AgreedFacts, found: AgreedFacts | undefined): SideError {
  const named = (facts: AgreedFacts) => JSON.stringify(`${facts.role ?? ''} ${facts.name ?? ''}`.trim());
  const [was, is] = [named(agreed), found ? named(found) : 'nothing'];
  const change = was === is ? 'the text, whom it goes to or the amount changed' : `it was ${was}, it is ${is}`;
  return new SideError(
    `The element is not what the person agreed to any more (${change}) – nothing was done. Take a new snapshot and ask again.`,
  );
}

// These run in the page, on the guard.

function isRefused(guard: unknown): boolean {
  return (guard as PressGuard).refused;
}

function endGuard(guard: unknown): boolean {
  return (guard as PressGuard).end();
}
