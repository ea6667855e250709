import { OstrelError, throwBadRequest, throwNotFound } from '../../../../common/errors.ts';
import type { humanId, systemId } from '../../../../common/ids.ts';
import type { Yes } from '../../gate/yes.ts';
import type { SecretVault } from '../secret-vault.ts';
import { totpCode } from '../totp/totp-code.ts';
import { readTotpStored } from '../totp/totp-key.ts';
import { readStored } from './read-stored.ts';
import type { SecretRow } from './secret-store.ts';

/** The person or the app for their own needs, or an agent whose step was let through. */
export type SecretUser = typeof humanId | typeof systemId | Yes;

interface Use {
  id: string;
  by: SecretUser;
  place?: string;
  asInput: boolean;
}

/** A code with less life left would run out before the site has it. */
const minCodeLifeMs = 3000;

export async function useSecret(vault: SecretVault, { id, by, place, asInput }: Use): Promise<string> {
  const { clock, log, refuse } = vault.options;
  const { row, group } = vault.find(id) ?? throwNotFound('Secret');
  const name = group ? `${row.field ?? 'field'}' of '${group.label}` : row.label;
  if (!row.cipher) throwBadRequest(`The secret '${name}' has no stored value.`);
  guardInputUse(row, asInput);
  if (typeof by === 'object') {
    by.require({ secrets: [id] });
    const refusal = refuse?.({ id, kind: row.kind, groupKind: group?.kind, route: (group ?? row).route }, by, place);
    if (refusal) throw new OstrelError('forbidden', refusal);
  }

  const plain = await readStored(vault, row);
  // A value that was replaced or deleted during the wait must not be taught in the place of what holds now.
  const isCurrent = vault.store.holdsCipher(id, row.cipher);
  if (plain === undefined) {
    if (isCurrent) vault.markUnreadable(id);
    throw new OstrelError(
      'unavailable',
      `The secret '${name}' cannot be read on this PC. Re-enter its value in Settings › Secrets or in the app that uses it.`,
    );
  }
  const now = clock.now();
  vault.store.countUse(row, now);
  if (isCurrent) vault.teach(id, row.kind, plain);
  log?.info('secret used', { id, agentId: typeof by === 'object' ? by.agentId : by, place });
  return row.kind === 'totp' ? code(vault, plain, now) : plain;
}

function guardInputUse({ id, kind }: SecretRow, asInput: boolean): void {
  if (asInput === (kind === 'input-sequence')) return;
  throwBadRequest(
    asInput
      ? `secret://${id} is not an input recording (phone.type or computer.type types a text secret).`
      : `secret://${id} is an input recording: phone.enter_input or computer.enter_input enters it on its device. It is never typed or sent as text.`,
  );
}

async function code(vault: SecretVault, stored: string, now: number): Promise<string> {
  const params = readTotpStored(stored);
  const current = totpCode(params, now);
  if (current.remainingMs >= minCodeLifeMs) return current.code;
  await vault.options.sleep(current.remainingMs);
  return totpCode(params, now + current.remainingMs).code;
}
