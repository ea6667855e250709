import { attempt } from '../../../../common/attempt.ts';
import { errorData } from '../../../../common/error-data.ts';
import { otpauthUrl, readTotpStored } from '../../../security/secrets/totp/totp-key.ts';
import type { FieldRequest } from '../../../security/secrets/vault/plan-fields.ts';
import type { Services } from '../../../services.ts';
import type { SecretOutcomes, TakeoverRecord } from '../../../storage/takeover-record.ts';
import type { OldDatabase, OldSecret, OldSecretFacts } from './old-database.ts';

type Sealed = OldSecret & { cipher: Uint8Array };

/** A secret that stands alone, or a group with its fields: taken whole or not at all. */
interface Entry {
  facts: OldSecretFacts;
  sealed: Sealed[];
  isGroup: boolean;
}

const decryptDeadlineMs = 5000;

/** Until each secret has an outcome, all stay due: when the vault fails, a later start takes them. */
export async function takeSecrets(services: Services, old: OldDatabase, record: TakeoverRecord): Promise<void> {
  const entries = entriesOf(old);
  record.secretsDue = entries.map(({ facts }) => facts.label);
  const vault = services.secrets;
  const here = new Set([...vault.list(), ...vault.groups()].map(({ id }) => id));
  const outcomes: SecretOutcomes = { taken: [], unreadable: [], existing: [], failed: [] };
  for (const entry of entries) {
    const outcome = here.has(entry.facts.id) ? 'existing' : await take(services, entry);
    outcomes[outcome].push(entry.facts.label);
  }
  record.secrets = outcomes;
  record.secretsDue = undefined;
}

function entriesOf(old: OldDatabase): Entry[] {
  const secrets = old.secrets().filter((secret): secret is Sealed => secret.cipher !== undefined);
  const alone = secrets
    .filter(({ groupId }) => !groupId)
    .map((secret) => {
      const { cipher, groupId, field, ...facts } = secret;
      return { facts, sealed: [secret], isGroup: false };
    });
  const groups = old
    .groups()
    .map((facts) => ({ facts, sealed: secrets.filter(({ groupId }) => groupId === facts.id), isGroup: true }));
  return [...alone, ...groups].filter(({ sealed }) => sealed.length > 0);
}

async function take(services: Services, { facts, sealed, isGroup }: Entry): Promise<keyof SecretOutcomes> {
  const fields = await Promise.all(sealed.map((secret) => unseal(services, secret))).catch(() => undefined);
  if (!fields?.[0]) return 'unreadable';
  const vault = services.secrets;
  try {
    await (isGroup ? vault.saveGroup({ ...facts, fields }) : vault.save({ ...facts, value: fields[0].value }));
    return 'taken';
  } catch (error) {
    // A refusal is final. Any other failure, such as a locked keyring, may pass.
    if (errorData(error).code !== 'bad_request') throw error;
    return 'failed';
  }
}

async function unseal({ host }: Services, { id, kind, field, cipher }: Sealed): Promise<FieldRequest> {
  const stored = await host.decrypt(cipher, decryptDeadlineMs);
  const value = (kind === 'totp' && attempt(() => otpauthUrl(readTotpStored(stored)))) || stored;
  return { id, field: field || kind, kind, value };
}
