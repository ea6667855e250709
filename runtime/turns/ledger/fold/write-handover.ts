import { firstChars } from '../../../../common/text/cut-text.ts';
import type { FoldView } from './fold-view.ts';

export const maxHandoverChars = 12_000;
const partChars = 4000;
const maxParts = 8;
const restNoteChars = 30;

/** Gives the ids of the checkpoints that hold it. */
export function writeHandover({ services, agentId, thread }: FoldView, runId: string, given: string): string[] {
  const { db, runs, ledger, secrets } = services;
  const parts = partsOf(secrets.redact(given.trim()));
  return db.tx(() => {
    for (const [index, text] of parts.entries()) {
      const place = parts.length > 1 && { part: index + 1, parts: parts.length };
      runs.item(runId, { kind: 'note', name: 'Hand-over', data: { checkpoint: true, text, ...place } });
    }
    return ledger.handover(agentId, thread, runId);
  });
}

/** Masking can make a text longer than the tool allows. */
function partsOf(text: string): string[] {
  const parts: string[] = [];
  for (let rest = text; rest; ) {
    const isCut = parts.length === maxParts - 1 && rest.length > partChars;
    const part = firstChars(rest, isCut ? partChars - restNoteChars : partChars);
    rest = rest.slice(part.length);
    if (isCut) return [...parts, `${part}… [${rest.length} more chars]`];
    parts.push(part);
  }
  return parts;
}
