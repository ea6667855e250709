import type { Services } from '../../../services.ts';
import { newestFirst, newSentences } from '../../words/dated-facts.ts';
import { headed, shownText } from '../texts.ts';
import type { AgentMind } from './agent-mind.ts';
import { noteLine } from './note-line.ts';

const maxChanges = 12;
const maxWords = 400;

/** What memory gained, changed and lost since the last line, with its words: the model goes by what it was shown last. */
export function takeChanges(services: Services, mind: AgentMind): string {
  const changes = [...mind.changes].slice(-maxChanges);
  const more = mind.changes.size - changes.length;
  mind.changes.clear();
  const lines = changes.map(([key, number]) => changeLine(services, mind, key, number));
  const rest = more > 0 ? [`(and ${more} more – the word search finds them when they matter)`] : [];
  return headed('Memory changed since my last line:', [...lines, ...rest].join('\n'));
}

function changeLine(services: Services, mind: AgentMind, key: string, number: number): string {
  const { knowledge, secrets } = services;
  const [entry, note] = [mind.entries.get(number), knowledge.get(key)];
  if (!entry || !note) return `forgotten: #${number}`;
  const known = mind.shown.get(number);
  const isLong = note.body.length > maxWords;
  const before = known && isLong && knowledge.history(key).find(({ recordedAt }) => recordedAt === known);
  const fresh = before ? newSentences(before.body, note.body).join(' ') : '';
  mind.show(entry, note.recordedAt);
  const words = shownText(services, newestFirst(fresh || note.body), maxWords);
  return secrets.redact(
    `${known === undefined ? 'written' : 'changed'}: ${noteLine(services, mind.agentId, number, note)} – now says: ${words}`,
  );
}
