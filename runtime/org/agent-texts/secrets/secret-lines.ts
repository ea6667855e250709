import { ifBuilt } from '../../../not-built.ts';
import type { Services } from '../../../server/services.ts';
import { lookUp } from '../look-up.ts';

const attachmentNote =
  'Secret metadata is context for me. I use its handle anywhere – any site, command or host; its name and purpose are in the catalog file <data>/secrets/<route>.md.';

/** The secrets handed over with a message, as far as they still exist. */
export function secretAttachmentLines(s: Services, secretIds: readonly string[]): string[] {
  if (secretIds.length === 0) return [];
  return (lookUp(s, () => ifBuilt(s.secrets)?.list()) ?? [])
    .filter(({ id }) => secretIds.includes(id))
    .map(({ id, label, description = '' }) => {
      const facts = JSON.stringify({ id, name: label, purpose: description });
      return `[Secret attachment secret://${id}] ${facts}\n${attachmentNote}`;
    });
}
