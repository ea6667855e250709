import { ifBuilt } from '../../../not-built.ts';
import type { SecretFacts, SecretField, SecretVault } from '../../../security/secret-vault.ts';
import { otpauthUrlOfStored } from '../../../security/totp-link.ts';
import type { Services } from '../../../services.ts';
import type { SecretOutcomes, TakeoverRecord } from '../takeover-record.ts';
import type { OldDatabase, OldSecret } from './old-database.ts';

type Sealed = OldSecret & { cipher: Uint8Array };

/** A secret that stands alone, or a group with its fields: taken whole or not at all. */
interface Entry {
  facts: SecretFacts;
  sealed: Sealed[];
  isGroup: boolean;
}

const decryptDeadlineMs = 5000;

/** Until each secret has an outcome, all stay due: without a vault, or when it fails, a later start takes them. */
export async function takeSecrets(services: Services, old: OldDatabase, record: TakeoverRecord): Promise<void> {
  const entries = entriesOf(old);
  record.secretsDue = entries.map(({ facts }) => facts.label);
  const vault = ifBuilt(services.secrets);
  if (!vault) return;

  const here = new Set([...vault.list(), ...vault.groups()].map(({ id }) => id));
  for (const entry of entries) {
    const outcome = here.has(entry.facts.id) ? 'existing' : await take(services, vault, entry);
    record.secrets[outcome].push(entry.facts.label);
  }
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

async function take(
  services: Services,
  vault: SecretVault,
  { facts, sealed, isGroup }: Entry,
): Promise<keyof SecretOutcomes> {
  const fields = await Promise.all(sealed.map((secret) => unseal(services, secret))).catch(() => undefined);
  if (!fields?.[0]) return 'unreadable';
  try {
    await (isGroup ? vault.saveGroup({ ...facts, fields }) : vault.save({ ...facts, value: fields[0].value }));
    return 'taken';
  } catch {
    return 'failed';
  }
}

async function unseal({ host }: Services, { id, kind, field, cipher }: Sealed): Promise<SecretField> {
  const stored = await host.decrypt(cipher, decryptDeadlineMs);
  const value = (kind === 'totp' && otpauthUrlOfStored(stored)) || stored;
  return { id, field: field || kind, kind, value };
}
