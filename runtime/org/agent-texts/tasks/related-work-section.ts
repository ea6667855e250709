import { isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { rootTaskId } from '../../../../common/tasks/task-state.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { section } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { similarOpenWork } from '../../../tasks/similar/similar-open-work.ts';
import { ownQuestIds } from '../../../tasks/store/work-queries.ts';
import type { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { readSeqOf } from '../unread.ts';
import { taskWords } from './task-words.ts';

const linesRead = 200;
const maxRelated = 3;

/**
 * Others' open work on what a person has just asked for, so that it is not started twice. What the turn is about stands in a
 * section of its own.
 */
export function relatedWorkSection(
  services: Services,
  reader: TurnReader,
  chatId: string,
  zone: string,
  currentTaskId?: string,
): string {
  const { agentId } = reader;
  const request = services.chats
    .messages(chatId, { afterSeq: readSeqOf(services, agentId, chatId), limit: linesRead })
    .findLast((line) => isPersonTextLine(line) && line.state !== 'streaming' && line.body.trim());
  if (!request) return '';

  const current = currentTaskId ? services.tasks.repo.get(currentTaskId) : undefined;
  const listed = new Set([...ownQuestIds(services.db, agentId), ...(current ? [rootTaskId(current)] : [])]);
  const hits = similarOpenWork(
    services,
    request.body,
    maxRelated,
    (work) => work.assigneeId === agentId || listed.has(work.id) || !reader.seesTaskOf(work.id),
  );
  const wording = taskWords(services, agentId, zone);
  const found = reader.tasks(hits.flatMap(({ id }) => services.tasks.repo.get(id) ?? []));
  const lines = found.map(
    (work) => `- ${brief(work.title, 100)} · ${work.id} · ${work.kind} of ${wording.ownerOf(work)}`,
  );
  return section('## Related open work', lines);
}
