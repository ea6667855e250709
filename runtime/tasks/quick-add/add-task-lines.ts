import { readWaited } from '../../../common/chats/written-at.ts';
import type { LineFrom } from '../../../common/methods/line-from-field.ts';
import type { Attachment } from '../../../common/records/message.ts';
import type { TaskView } from '../../../common/records/task.ts';
import { type LineItem, lineItems, type TimeChoice } from '../../../common/tasks/line-items.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { attachedForOthers } from '../../media/vision/photos-for-others.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { lineOrigin } from './line-origin.ts';
import { quickTask } from './quick-task.ts';

export interface LineRequest extends TimeChoice {
  text: string;
  clientId: string;
  attachments: Attachment[];
  quest?: string;
  from?: LineFrom;
  pasted?: boolean;
  waitedMs?: number;
}

/** Makes one task of each typed line. Lines fail one by one; only when all do, the first failure is thrown. */
export async function addTaskLines(
  services: Services,
  request: LineRequest,
  authorId: string,
): Promise<{ tasks: TaskView[]; failed: string[] }> {
  const { text, quest, pasted } = request;
  const { origin, quote, partner } = lineOrigin(services, request.from, authorId);
  const to = request.to === 'me' ? authorId : partner;
  const items: LineItem[] = quote
    ? [{ title: text.trim() || quote.body }]
    : lineItems(text, services.clock.now() - (readWaited(request.waitedMs) ?? 0), personZone(services), {
        ...request,
        to: to === undefined ? undefined : 'me',
      });
  if (items.length === 0) items.push({ title: '' });
  // Whoever gets the task later reads its room from the start.
  const files = [...request.attachments, ...(await attachedForOthers(services, undefined, quote?.attachments ?? []))];

  const tasks: TaskView[] = [];
  const failures: { title: string; error: unknown }[] = [];
  for (const [index, { title, notes, ...time }] of items.entries()) {
    // A pasted list may have thousands of lines; other callers are served between them.
    if (index > 0) await nextRound();
    const line = {
      text: notes ? `${title}\n${notes}` : title,
      ...time,
      clientId: `${request.clientId}:${index}`,
      attachments: index === 0 ? files : [],
    };
    try {
      tasks.push(quickTask(services, { ...line, quest, to, origin, quote, pasted }, authorId).task);
    } catch (error) {
      failures.push({ title, error });
    }
  }
  if (tasks.length === 0) throw failures[0]?.error;
  return { tasks, failed: failures.map(({ title }) => title) };
}
