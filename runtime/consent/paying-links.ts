import { keepNewest } from '../../common/keep-newest.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import type { StepFacts } from './step-facts.ts';

/** Links that would have paid, by the gate that was asked: opening their address does the same as a press. */
const links = new WeakMap<object, Map<string, StepFacts>>();
const mostLinks = 500;

export function notePayingLink(gate: object, facts: StepFacts): void {
  const { leadsTo } = facts;
  if (!leadsTo) return;
  const known = links.get(gate) ?? new Map<string, StepFacts>();
  known.delete(leadsTo);
  links.set(gate, known.set(leadsTo, facts));
  keepNewest(known, mostLinks);
}

/** The link with this address, whatever else the address says beside. */
export function payingLinkTo(gate: object, address: string): StepFacts | undefined {
  const asked = tryParseUrl(address);
  const isSame = (known: URL | undefined) =>
    known?.origin === asked?.origin &&
    known?.pathname === asked?.pathname &&
    [...(known?.searchParams ?? [])].every(([key, value]) => asked?.searchParams.getAll(key).includes(value));
  return asked && [...(links.get(gate) ?? [])].find(([link]) => isSame(tryParseUrl(link)))?.[1];
}
