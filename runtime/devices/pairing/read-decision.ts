import { readRecord } from '../../../common/fields/is.ts';
import { readParams, rejectParam } from '../../../common/fields/params.ts';
import { decisionFields } from '../../../common/methods/remote.ts';
import type { Decision } from '../../../common/records/pairing.ts';

/** From another PC, whose person has answered there. */
export function readDecision(params: unknown): { id: string; accept: boolean; decision: Decision } {
  const { id, accept, ...decision } = readRecord(decisionFields, readParams(params), 'params');
  requireOneOwner(decision.user, decision.newPerson);
  return { id, accept, decision };
}

export function requireOneOwner(...named: unknown[]): void {
  if (named.filter((owner) => owner !== undefined).length > 1)
    rejectParam('newPerson', 'one of user, personId or newPerson');
}
