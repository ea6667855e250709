import { singleChoiceOf } from '../../../common/blocks/answers/single-choice.ts';
import { errorText } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { assigneeOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { githubApiHeaders } from '../../models/github/device-flow.ts';
import { ownTopManager } from '../../org/agents/own-agents.ts';
import type { Services } from '../../services.ts';
import { githubSite } from './github-site.ts';

const starWidgetId = 'tamsel-star';
const maxReadAtStart = 20;
const timeoutMs = 20_000;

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

type TokenSource = () => Promise<string | undefined>;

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

export async function starRepository(services: Services, tokenSource: TokenSource): Promise<StarResult> {
  const { log } = services;
  const consent = readStarConsent(services);
  if (consent?.answer !== 'yes') return 'no-consent';
  if (consent.starredAt) return 'already';
  const { api, repository } = githubSite(services.outside);
  if (!repository) {
    log.warn('star: this build names no repository');
    return 'failed';
  }
  const token = await tokenSource();
  if (!token) return 'signed-out';

  const status = await put(`${api}/user/starred/${repository}`, token).catch((error) =>
    log.warn('star: GitHub not reached', { error: errorText(error) }),
  );
  if (status !== 204) {
    if (status) log.warn('star: GitHub refused', { status });
    return 'failed';
  }
  storeStarConsent(services, { ...consent, starredAt: services.clock.now() });
  log.info(`star: ${repository} starred after the person's yes`);
  return 'starred';
}

async function put(address: string, token: string): Promise<number> {
  const response = await fetch(address, {
    method: 'PUT',
    headers: { ...githubApiHeaders(token), 'content-length': '0' },
    signal: AbortSignal.timeout(timeoutMs),
  });
  await response.body?.cancel();
  return response.status;
}

type StarResult = 'no-consent' | 'already' | 'signed-out' | 'failed' | 'starred';

/** The person's answer, kept so that it is acted on once. */
interface StarConsent {
  answer: 'yes' | 'no';
  at: number;
  taskId: string;
  starredAt?: number;
  /** The repository's page was opened instead. */
  openedAt?: number;
}

export function readStarConsent({ kv }: Services): StarConsent | undefined {
  const consent = kv.get<StarConsent | null>('github', 'star-consent');
  return consent?.answer === 'yes' || consent?.answer === 'no' ? consent : undefined;
}

function storeStarConsent({ kv, clock }: Services, consent: StarConsent): void {
  kv.set('github', 'star-consent', consent, clock.now());
}
