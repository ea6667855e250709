import { asObject, asText } from '../../../common/json.ts';

/** A name that nobody on the network knows can take long to fail. */
const patienceMs = 2000;
const facts = '/.well-known/ostrel';

/**
 * This page by the PC's name, if the network knows that. All that a browser keeps is bound to the address where it joined, and
 * a router may give the PC another number any day.
 */
export async function lastingAddress(): Promise<string | undefined> {
  if (location.protocol !== 'http:' || !/^\d+(\.\d+){3}$/.test(location.hostname)) return undefined;
  const signal = AbortSignal.timeout(patienceMs);
  try {
    const known = await fetch(facts, { signal });
    const there = new URL(location.href);
    there.hostname = asText(asObject(await known.json()).host);
    // Only the same PC lets this page read its answer.
    const answer = await fetch(new URL(facts, there), { signal });
    return answer.ok && there.hostname !== location.hostname ? there.href : undefined;
  } catch {
    return undefined;
  }
}
