import { humanId, systemId } from '../../../common/ids.ts';
import type { GroupKind, SecretKind } from '../../../common/records/secret.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { moneyClosedText } from '../gate/gate-texts.ts';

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

/** Why the agent may not use the secret; nothing when it may. */
export function secretRefusal(
  security: Pick<SecuritySettings, 'mode'>,
  ref: SecretRef,
  agentId: string,
  owner: string,
): string | undefined {
  if (agentId === humanId || agentId === systemId) return undefined;
  if (ref.id === audioPortSecretId) {
    return `The Audio Port's token speaks as ${owner}, so it is not mine to use. Where audio must go through the port, ${owner} runs that step.`;
  }
  if (security.mode !== 'secure' || !isPaymentSecret(ref)) return undefined;
  return moneyClosedText({ person: owner, pc: 'this PC' });
}
