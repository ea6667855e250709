// The journal keeps that an agent worked, when and for whom. The words of what was deleted leave it.

import { asText } from '../../../common/json.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import type { RunItem } from '../../../common/records/run.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import type { Services } from '../../services.ts';
import { JournalWords } from '../../storage/runs/journal-words.ts';

type Needs = Pick<Services, 'db' | 'files'>;

/** The turns about a chat lose all their words, and others the steps that showed its lines. */
export function* forgetStepsOfChat(services: Needs, { id, createdAt }: Conversation): Turns<void> {
  const words = new JournalWords(services.db);
  words.clearParts(id);
  for (const runIds of words.runsSince(createdAt)) {
    const about = words.among(runIds, id);
    if (about.length > 0) {
      words.clearSummaries(about);
      clearSteps(services, words.itemsOf(about));
    }
    clearSteps(services, words.holding(runIds, `[${id} `));
    yield;
  }
}

/** `shows` knows the line by its header. `isOwn`: it is an agent's, which no longer knows it either. */
export function* forgetStepsWithLine(
  services: Needs,
  { id, conversationId, createdAt, runId = '', body }: Message,
  { shows, isOwn }: { shows(text: string): boolean; isOwn: boolean },
): Turns<void> {
  const words = new JournalWords(services.db);
  const said = body.trim();
  const saysIt = (item: RunItem) =>
    [item.data.messageIds].flat().includes(id) || (said !== '' && textsOf(item.data).includes(said));
  if (isOwn) {
    words.clearSummaries([runId]);
    clearSteps(services, words.itemsOf([runId]).filter(saysIt));
  }
  for (const runIds of words.runsSince(createdAt)) {
    const items = words.holding(runIds, `[${conversationId} `);
    clearSteps(
      services,
      items.filter(({ data }) => shows(textsOf(data))),
    );
    yield;
  }
}

export function clearSteps({ db, files }: Needs, items: readonly RunItem[]): void {
  if (items.length === 0) return;
  const outputs = items.flatMap(({ data }) => asText(data.outputBlob) || []);
  db.tx(() => {
    new JournalWords(db).clear(items);
    if (outputs.length > 0) files.reclaim(outputs);
  });
}

function textsOf(value: unknown): string {
  if (typeof value === 'string') return value;
  return value && typeof value === 'object' ? Object.values(value).map(textsOf).join('\n') : '';
}
