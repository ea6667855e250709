import { statSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';
import type { NamedFacts } from '../security/gate/yes.ts';
import { stepFingerprint } from '../security/step-fingerprint.ts';
import type { CommitStep } from './approve-step.ts';
import { type CommitCapability, type StepFacts, type StepVerdict, shownFields } from './step-facts.ts';
import { placeOf } from './step-question.ts';

/** The same step has it again when it is taken later, in a page that was loaded anew. */
export function fingerprintOf(
  facts: StepFacts,
  { kind }: StepVerdict,
  capability: CommitCapability,
  { action, value, values, files = [] }: Pick<CommitStep, 'action' | 'value' | 'values' | 'files'>,
): string {
  const entered = action === 'type' || action === 'select' ? [value, values] : [];
  const handedOver = files.map((path) => {
    const file = attempt(() => statSync(path));
    return [path, file?.size, file?.ctimeMs];
  });
  const { role = '', name = '', shown, nearbyText, asks, cart, unseenCart = [] } = facts;
  const text = JSON.stringify([
    shownFields(facts),
    facts.unseen,
    entered,
    asks,
    handedOver,
    capability === 'money' && cart && [...cart, ...unseenCart],
  ]);
  const place = [placeOf(facts), nearbyText, shown];
  return `${stepFingerprint('browser.commit', { place, kind, role, name, text })}:${capability}`;
}

/** What the person read, and where it stood. */
export function agreedFacts(
  { where, window, role, name, shown, address, nearbyText, fields, pageFields, unseen, cart, unseenCart }: StepFacts,
  capability: CommitCapability,
): NamedFacts {
  return {
    where,
    window,
    role,
    name,
    shown,
    address,
    nearbyText,
    fields,
    pageFields,
    unseen,
    ...(capability === 'money' && { cart, unseenCart }),
  };
}
