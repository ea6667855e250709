import type { SecretInfo } from '../../../../common/records/secret.ts';
import { maskSecretPatterns } from '../../../../common/redaction/mask-secret-patterns.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { atOnce, type Turns } from '../../../../machine/in-turns.ts';
import type { SecretVault } from '../secret-vault.ts';

/** A section of a route's file, as it is written or as it was read. */
export interface Section {
  id: string;
  name: string;
  purpose: string;
  kind: string;
  tags: string[];
  source: string;
  /** For a group, a line for each member. */
  fields: string[];
}

export interface CatalogEntry extends Section {
  route: string;
  /** Somebody wrote it into the file, and the vault has no value for it. */
  missing?: true;
}

const fieldOrder = ['username', 'password', 'totp', 'number', 'expiry', 'cvc', 'holder'];

export function maskForFile(vault: SecretVault, text: string): string {
  return maskSecretPatterns(vault.redact(text));
}

/** Without values, and spelled as the file gives it back, so that only a real edit makes two sections differ. */
export function cleanSection<Given extends Section>(vault: SecretVault, section: Given): Given {
  const line = (text: string) => oneLine(maskForFile(vault, text).replaceAll('\0', ''));
  const purpose = maskForFile(vault, section.purpose)
    .replaceAll('\0', '')
    .split(/\r\n?|\n/);
  return {
    ...section,
    name: line(section.name),
    purpose: purpose
      .map((text) => text.trimEnd())
      .join('\n')
      .trim(),
    tags: section.tags.map(line),
    source: line(section.source),
  };
}

/** The groups and the secrets that stand alone, by id. */
export function catalogEntries(vault: SecretVault): Map<string, CatalogEntry> {
  return atOnce(catalogInTurns(vault));
}

/** The same for `inTurns`: the texts of each entry are masked, which takes long where there are many. */
export function* catalogInTurns(vault: SecretVault): Turns<Map<string, CatalogEntry>> {
  const secrets = vault.list();
  const position = ({ field = '' }: SecretInfo) =>
    fieldOrder.includes(field) ? fieldOrder.indexOf(field) : fieldOrder.length;
  const members = new Map<string, string[]>();
  secrets.sort((a, b) => position(a) - position(b) || a.createdAt - b.createdAt || a.id.localeCompare(b.id));
  for (const { group, field = '', kind, id } of secrets) {
    if (group)
      members.set(group.id, [...(members.get(group.id) ?? []), `${field} · ${kind} · ${secretHandle(id)}`.trim()]);
  }
  const entries = new Map<string, CatalogEntry>();
  for (const facts of [...secrets.filter(({ group }) => !group), ...vault.groups()]) {
    const { id, label, description = '', kind, route, tags = [], source = '' } = facts;
    const [name, fields] = [label.trim() || id, members.get(id) ?? []];
    entries.set(id, cleanSection(vault, { id, name, purpose: description, kind, route, tags, source, fields }));
    yield;
  }
  return entries;
}
