import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { cutText, oneLine } from '../../../../common/text/cut-text.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { joined } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { lookUp } from '../look-up.ts';
import type { SecretReader } from './asked-for.ts';
import { namedSecrets } from './match-secrets.ts';
import type { SecretEntry } from './secret-entries.ts';

/** A secret that an agent opens is shown with this much of its description, and with the note on handles. */
export const openedDescriptionChars = 4000;
const takers = [
  'browser.act',
  'computer.type',
  'computer.act set_value',
  'phone.type',
  'shell.exec env',
  'web.fetch headers',
  'connector files',
];

/** `had`: the tools of its reader, where these are known. Many a PC has no phone or screen. */
export function secretHandleNote(had?: readonly { name: string }[]): string {
  const isHere = (taker: string) => !had || !taker.includes('.') || had.some(({ name }) => taker.startsWith(name));
  return `A handle "secret://<id>" becomes the value in ${listText(takers.filter(isHere))}; my engine's own shell passes it on as plain text.`;
}

const attachmentNote =
  'Secret metadata is context for me. I use its handle anywhere – any site, command or host; its name and purpose are in the catalog file <data>/secrets/<route>.md.';

/** One line of the catalog. A group's own id is no handle: `handles` names those of its fields. */
export function secretLine(entry: SecretEntry, handles?: string, maxDescriptionChars = 240): string {
  const { id, label, route, tags = [], source } = entry;
  const description = cutText(oneLine(entry.description ?? ''), maxDescriptionChars);
  const facts = joined(', ', [tags.length > 0 && `tags: ${tags.join('; ')}`, source && `saved from ${source}`]);
  return joined(' ', [
    `${handles ? id : secretHandle(id)} "${label}" (route ${route})`,
    description && `– ${description}`,
    facts && `[${facts}]`,
    handles && `fields: ${handles}`,
  ]);
}

/** The catalog lines of the secrets that a text speaks of. A description may quote a value, so without masking none. */
export function namedSecretLines(services: Services, reader: SecretReader, text: string, count?: number): string[] {
  const mask = (words: string) => services.secrets.redact(words);
  // The description is masked before its cut, which could leave a piece of a value that no masking knows.
  const lineOf = (entry: SecretEntry) =>
    mask(`- ${secretLine({ ...entry, description: mask(entry.description ?? '') }, entry.handles)}`);
  return lookUp(services, () => namedSecrets(services, reader, text, count).map(({ entry }) => lineOf(entry))) ?? [];
}

/** The secrets handed over with a message, as far as they still exist. */
export function secretAttachmentLines(services: Services, secretIds: readonly string[]): string[] {
  if (secretIds.length === 0) return [];
  return (lookUp(services, () => services.secrets.list()) ?? [])
    .filter(({ id }) => secretIds.includes(id))
    .map(({ id, label, description = '' }) => {
      const facts = JSON.stringify({ id, name: label, purpose: description });
      return `[Secret attachment ${secretHandle(id)}] ${facts}\n${attachmentNote}`;
    });
}
