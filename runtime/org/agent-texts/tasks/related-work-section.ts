import { isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { section } from '../../../../common/text/wording.ts';
import { homeWork } from '../../../models/home/home-chats.ts';
import { hearsHomeWords } from '../../../models/home/home-notes.ts';
import type { Services } from '../../../services.ts';
import { similarOpenWork } from '../../../tasks/similar/similar-open-work.ts';
import { ownQuestIds } from '../../../tasks/store/own-work.ts';
import { readSeqOf } from '../unread.ts';
import { taskReader } from './task-reader.ts';

const linesRead = 200;
const maxRelated = 3;

/** Others' open work on what a person has just asked for, so that it is not started twice. */
export function relatedWorkSection(
  services: Services,
  agentId: string,
  chatId: string,
  zone: string,
  runId?: string,
): string {
  const request = services.chats
    .messages(chatId, { afterSeq: readSeqOf(services, agentId, chatId), limit: linesRead })
    .findLast((line) => isPersonTextLine(line) && line.state !== 'streaming' && line.body.trim());
  if (!request) return '';

  const isHome = homeWork(services);
  const isClosed = hearsHomeWords(services, { agentId, runId }) ? () => false : isHome;
  const ownQuests = new Set(ownQuestIds(services.db, agentId));
  const hits = similarOpenWork(
    services,
    request.body,
    maxRelated,
    (work) => work.assigneeId === agentId || ownQuests.has(work.id) || isClosed(work),
  );
  const reader = taskReader(services, agentId, zone);
  const lines = hits.map(
    (work) => `- ${brief(work.title, 100)} · ${work.id} · ${work.kind} of ${reader.ownerOf(work)}`,
  );
  return section('## Related open work', lines);
}
