import { singleChoiceOf } from '../../../common/blocks/answers/single-choice.ts';
import { humanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { assigneeOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { ownTopManager } from '../../org/agents/own-agents.ts';
import type { Services } from '../../services.ts';
import { githubSite } from './github-site.ts';
import { readStarConsent, storeStarConsent } from './star-consent.ts';
import { starRepository, type TokenSource } from './star-repository.ts';

const starWidgetId = 'tamsel-star';
const maxReadAtStart = 20;

/** Acts on the owner's answer to the to-do that asks for a star on GitHub. Gives the function that stops listening. */
export function startStarPrompt(services: Services, tokenSource: TokenSource): () => void {
  let stopped = false;
  const act = (task: Task) => {
    if (!stopped)
      void guardedAsync(services.log, 'star: answer not read', () => starAnswer(services, tokenSource, task));
  };
  const stopListening = services.bus.on('task.upserted', (task) => isAnsweredStarTodo(task) && setImmediate(act, task));
  guarded(services.log, 'star: answers not read at start', () => {
    const answered = services.tasks.repo.ownersByWidgetId(starWidgetId, maxReadAtStart).find(isAnsweredStarTodo);
    if (answered) act(answered);
  });
  return () => {
    stopped = true;
    stopListening();
  };
}

/** A colleague's yes gives no star from the owner's account. */
function isAnsweredStarTodo(task: Task): boolean {
  const ownersOwn = task.assigneeKind === 'human' && assigneeOf(task) === humanId;
  return ownersOwn && task.widget?.id === starWidgetId && isClosedStatus(task.status);
}

async function starAnswer(services: Services, tokenSource: TokenSource, task: Task): Promise<void> {
  if (readStarConsent(services)) return;
  // Every linked PC hears the answer; the manager's acts on it.
  const manager = ownTopManager(services);
  if (!manager || services.pcs.agentElsewhere(manager.id)) return;

  const yes = singleChoiceOf(task) === 'yes';
  const consent = { answer: yes ? 'yes' : 'no', at: services.clock.now(), taskId: task.id } as const;
  storeStarConsent(services, consent);
  services.log.info(yes ? 'star: the person said yes' : 'star: the person said no; nothing more happens');
  if (!yes || (await starRepository(services, tokenSource)) !== 'signed-out') return;

  const { web, repository } = githubSite(services.outside);
  await services.host.openExternal(`${web}/${repository}`);
  storeStarConsent(services, { ...consent, openedAt: services.clock.now() });
}
