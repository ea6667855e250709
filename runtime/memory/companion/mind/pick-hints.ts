import { asObjects, asText } from '../../../../common/json.ts';
import type { Services } from '../../../services.ts';
import { noteReader } from '../../finder/note-reader.ts';
import { approvalBacked } from '../../words/approval-claims.ts';
import type { SubconsciousHint } from '../hints.ts';
import { maxHints } from '../hints.ts';
import { shownText } from '../texts.ts';
import type { AgentMind } from './agent-mind.ts';

/** The pointers of an answer. One that claims an approval which its entry does not hold is dropped. */
export function pickHints(services: Services, mind: AgentMind, given: unknown) {
  const hints: SubconsciousHint[] = [];
  const mayRead = noteReader(services, mind);
  let dropped = 0;
  for (const item of asObjects(given)) {
    if (hints.length >= maxHints) break;
    const entry = mind.entry(item.n);
    const line = shownText(services, asText(item.line), 198);
    if (!entry || !line || hints.some(({ id }) => id === entry.key)) continue;
    const note = entry.note ? services.knowledge.get(entry.note) : undefined;
    if (note && !mayRead(note)) continue;
    const version = note && (mind.shown.get(Number(item.n)) ?? note.recordedAt);
    if (approvalBacked(line, [note?.title, note?.description, note?.body].join('\n')))
      hints.push({ id: entry.key, line, open: entry.open, version });
    else dropped++;
  }
  return { hints, dropped };
}
