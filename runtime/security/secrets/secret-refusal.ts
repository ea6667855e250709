import { humanId, systemId } from '../../../common/ids.ts';
import type { GroupKind, SecretKind } from '../../../common/records/secret.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { moneyClosedText } from '../gate/gate-texts.ts';
import type { LooserSecret } from './vault/guard-change.ts';

/** What decides whether an agent may use a secret. */
export interface SecretRef {
  id: string;
  kind: SecretKind;
  groupKind?: GroupKind;
  /** The stored route, never a guessed one. */
  route: string | null;
}

export const audioPortSecretId = 'tamsel-audio-port';

export function isPaymentSecret({ kind, groupKind, route }: Omit<SecretRef, 'id'>): boolean {
  return kind === 'card' || groupKind === 'card' || route === 'payment';
}

/** With money on "ask" or "no", payment data may not become an ordinary secret behind the person's back. */
export function guardsPayment({ mode, money }: Pick<SecuritySettings, 'mode' | 'money'>): boolean {
  return mode === 'secure' || money !== 'yes';
}

/** Why a change that is not the person's own may not take protection off a stored value; nothing when it may. */
export function looseningRefusal(
  security: Pick<SecuritySettings, 'mode' | 'money'>,
  { leavesPayment, changesSite }: LooserSecret,
  owner: string,
): string | undefined {
  if (changesSite) return 'A stored secret stays with the site that it was saved for; nothing was changed.';
  if (!leavesPayment || !guardsPayment(security)) return undefined;
  return `I cannot take payment data out of Payment; ${owner} does that in Settings › Secrets.`;
}

/** The person or the app itself uses it. */
export function isOwnNeed(userId: string): boolean {
  return userId === humanId || userId === systemId;
}

/** Why the agent may not use the secret; nothing when it may. */
export function secretRefusal(
  security: Pick<SecuritySettings, 'mode'>,
  ref: SecretRef,
  agentId: string,
  owner: string,
): string | undefined {
  if (isOwnNeed(agentId)) return undefined;
  if (ref.id === audioPortSecretId) {
    return `The Audio Port's token speaks as ${owner}, so it is not mine to use. Where audio must go through the port, ${owner} runs that step.`;
  }
  if (security.mode !== 'secure' || !isPaymentSecret(ref)) return undefined;
  return moneyClosedText({ person: owner, pc: 'this PC' });
}
