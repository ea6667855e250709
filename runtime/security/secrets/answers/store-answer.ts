import type { GroupKind } from '../../../../common/records/secret.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { freeName } from '../../../../common/text/free-name.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { siteHost } from '../../../net/sites.ts';
import type { Services } from '../../../services.ts';
import type { SecretField } from '../../form-secrets.ts';
import { maxLabelChars } from '../vault/filing.ts';
import { answerSecretKind } from './answer-secret-kind.ts';

export interface SecretForm {
  title: string;
  /** What the agent needs the secrets for. */
  why?: string;
  /** The agent that asked. */
  author?: string;
  fields: SecretField[];
}

interface Entry {
  id: string;
  field: SecretField;
  value: string;
}

/** The same field of the same form always gives the same id, so a second answer replaces the first. */
export function answerSecretId(base: string, fieldName: string): string {
  return `sec_${digest(base, fieldName.toLowerCase())}`;
}

export function answerGroupId(base: string): string {
  return `sgr_${digest(base, '#group')}`;
}

/** Several values for one site become one group, all others a secret each. */
export async function storeAnswer(
  { secrets: vault, log }: Pick<Services, 'log' | 'secrets'>,
  { title, why: description, author: agentId }: SecretForm,
  groupId: string,
  given: Entry[],
): Promise<void> {
  const entries = [...new Map(given.map((entry) => [entry.id, entry])).values()].map((entry) => ({
    ...entry,
    kind: answerSecretKind(entry, given),
    source: siteHost(entry.field.domain ?? ''),
  }));
  const source = entries[0]?.source;
  if (entries.length < 2 || entries.some((entry) => entry.source !== source)) {
    for (const { field, ...secret } of entries) {
      const label = firstChars(title ? `${title} · ${field.label}` : field.label, maxLabelChars);
      await vault.save({ ...secret, label, description });
      log.info('secret captured from a form answer', { id: secret.id, agentId });
    }
    return;
  }
  const label = firstChars(title || entries.map(({ field }) => field.label).join(' · '), maxLabelChars);
  const used = new Set<string>();
  const fields = entries.map(({ id, field, kind, value }) => ({
    id,
    field: groupFieldName(field.name, used),
    kind,
    value,
  }));
  await vault.saveGroup({ id: groupId, label, kind: groupKindOf(fields), description, source, fields });
  log.info('secret group captured from a form answer', { id: groupId, fields: fields.length, agentId });
}

function groupKindOf(fields: { kind: string }[]): GroupKind {
  if (fields.some(({ kind }) => kind === 'card')) return 'card';
  return fields.some(({ kind }) => kind === 'password' || kind === 'totp') ? 'login' : 'other';
}

function groupFieldName(name: string, used: Set<string>): string {
  const plain = name.toLowerCase().replace(/[^a-z0-9_-]+/g, '_');
  const base = plain.replace(/^[^a-z]+/, '').slice(0, 36) || 'field';
  const free = freeName(base, (name) => used.has(name), { mark: '_' });
  used.add(free);
  return free;
}

function digest(base: string, name: string): string {
  return sha256Hex(`${base}\n${name}`).slice(0, 24);
}
