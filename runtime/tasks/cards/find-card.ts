import { OstrelError } from '../../../common/errors.ts';
import type { TaskView } from '../../../common/records/task.ts';
import { buildCards } from '../../../common/tasks/cards/build-cards.ts';
import { maxCardTasks, type WaitingCard } from '../../../common/tasks/cards/waiting-card.ts';
import { openStatuses } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { openAmong } from '../work/structure/dependencies.ts';

/** The card that these tasks still form. An answer to a question that has changed since it was shown is refused. */
export function findCard(services: Services, ids: readonly string[], since?: number): WaitingCard {
  if (ids.length === 0 || ids.length > maxCardTasks)
    throw new OstrelError('bad_request', 'A card holds 1 to 1000 tasks.');
  const wanted = new Set(ids);
  const named = openAmong(services, ids);
  const now = services.clock.now();
  const [card] = buildCards(named, now);
  if (card?.taskIds.length === wanted.size && (since === undefined || card.since === since)) return card;

  const open = services.tasks.repo.list({ status: openStatuses, includeSteps: true, limit: maxCardTasks });
  const others = open.filter(({ id }) => !wanted.has(id));
  const current = buildCards([...others, ...named], now).find(({ taskIds }) => taskIds.some((id) => wanted.has(id)));
  const text = current ? 'This question changed. Here is the current one.' : 'Nothing waits on this answer any more.';
  throw new OstrelError('conflict', text, { details: { card: current ?? null } });
}

/** The views of the tasks that still exist. */
export function viewsOf({ tasks }: Services, ids: readonly string[]): TaskView[] {
  return ids.flatMap((id) => tasks.get(id) ?? []);
}
