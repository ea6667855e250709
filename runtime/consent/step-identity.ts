import { resolveRealPath } from '../../machine/files/real-path.ts';
import type { NamedFacts } from '../security/gate/yes.ts';
import { stateOfPath } from '../security/requests/run-places.ts';
import { stepFingerprint } from '../security/step-fingerprint.ts';
import type { CommitStep } from './approve-step.ts';
import { type CommitCapability, type StepFacts, type StepVerdict, shownFields } from './step-facts.ts';
import { placeOfStep } from './step-question.ts';

const shownFacts = [
  'where',
  'window',
  'role',
  'name',
  'shown',
  'address',
  'nearbyText',
  'fields',
  'pageFields',
  'unseen',
] as const;
const billFacts = ['cart', 'unseenCart'] as const;

/** The same step has it again when it is taken later, in a page that was loaded anew. */
export function fingerprintOf(
  facts: StepFacts,
  { kind }: StepVerdict,
  capability: CommitCapability,
  { action, value, values, files = [] }: Pick<CommitStep, 'action' | 'value' | 'values' | 'files'>,
): string {
  const entered = action === 'type' || action === 'select' ? [value, values] : [];
  const handedOver = files.map((path) => stateOfPath(resolveRealPath(path)));
  const { role = '', name = '', shown, nearbyText, asks, cart, unseenCart = [] } = facts;
  const text = JSON.stringify([
    shownFields(facts),
    facts.unseen,
    entered,
    asks,
    handedOver,
    capability === 'money' && cart && [...cart, ...unseenCart],
  ]);
  const place = [placeOfStep(facts), nearbyText, shown];
  return `${stepFingerprint('browser.commit', { place, kind, role, name, text })}:${capability}`;
}

/** What the person read, and where it stood. */
export function agreedFacts(facts: StepFacts, capability: CommitCapability): NamedFacts {
  const named = capability === 'money' ? [...shownFacts, ...billFacts] : shownFacts;
  return Object.fromEntries(named.map((fact) => [fact, facts[fact]]));
}
