import { answerFields } from '../../../common/blocks/answers/answer-values.ts';
import { dropUndefined, setFields } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import { trimmed } from '../../../common/json.ts';
import { securityOrigin } from '../../../common/records/is-request.ts';
import {
  askerOf,
  type RequestChoice,
  requestChoices,
  requestLabel,
  requestOptions,
  requestQuestion,
  requestReach,
  requestStep,
} from '../../../common/records/security-request.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { escapeMarkdown } from '../../../common/text/escape.ts';
import { visibleLine } from '../../../common/text/visible-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import type { TaskEdit } from '../../tasks/work/mutate-task.ts';
import { personName } from '../../visibility/member-names.ts';
import { leaderOfWork } from '../../visibility/partner.ts';
import { securityTodoRefusal } from '../call-refusals.ts';
import { pcName } from '../gate/gate-names.ts';
import type { SecurityRequest } from './pending-requests.ts';

const maxTitle = 200;
const maxSentence = 2000;
const clientIdPrefix = 'apr:';

/** Gives the to-do's id. Without a to-do the request still waits in Settings › Security. */
export function makeRequestTodo(
  services: Pick<Services, 'log' | 'db' | 'pcs' | 'chats' | 'tasks'>,
  request: SecurityRequest,
): string | undefined {
  const { id, capability, text, pictures, chatId, taskId } = request;
  const question = requestQuestion(request);
  const isUnsaid = capability === 'commands' && requestStep(request) === request.summary;
  const create = () =>
    services.tasks.create(
      {
        // It also stands alone, in lists and notices: there it says which command.
        title: cutText(isUnsaid ? `${askerOf(request)} asks: ${request.summary}` : question, maxTitle),
        assigneeKind: 'human',
        assigneeId: askedAbout(services, request),
        widget: dropUndefined({
          type: 'choice',
          question,
          options: requestOptions(request),
          text,
          pictures,
        }),
        notes: notesOf(services, request),
        createdBy: systemId,
        priority: 1,
        origin: securityOrigin,
      },
      { clientId: todoClientId(id), runtimeWidget: true, askedIn: chatId ?? taskId, askedFor: taskId },
    ).id;
  return guarded(services.log, 'security request to-do not made', create, { id });
}

/** What others want is the owner's to allow. */
export function askedAbout(
  services: Pick<Services, 'db' | 'chats' | 'tasks'>,
  { forPeople, chatId, taskId }: Pick<SecurityRequest, 'forPeople' | 'chatId' | 'taskId'>,
): string {
  return forPeople ? humanId : leaderOfWork(services, { conversationId: chatId, taskId });
}

/** The agent has come here with its question: the step would run on this PC now, and the person has to read that. */
export function renewRequestTodo(services: Pick<Services, 'log' | 'pcs' | 'tasks'>, request: SecurityRequest): void {
  const { tasks, log } = services;
  const { todoId = '' } = request;
  const renew = () => {
    const rewrite: TaskEdit = (todo) => setFields(todo, { notes: notesOf(services, request) });
    if (tasks.repo.get(todoId)) tasks.emit(tasks.mutate(todoId, rewrite));
  };
  guarded(log, 'security request to-do not renewed', renew, { todoId });
}

export function closeRequestTodo(
  { tasks, log }: Pick<Services, 'log' | 'tasks'>,
  { todoId }: SecurityRequest,
  choice: RequestChoice,
  summary: string,
): void {
  if (!todoId) return;
  const status = choice === 'decline' ? 'dropped' : 'done';
  const close = () =>
    tasks.repo.get(todoId) && tasks.finish(todoId, { status, summary, answer: { choice }, quiet: true }, humanId);
  guarded(log, 'security request to-do not closed', close, { todoId });
}

/** The to-do was deleted or ended without an answer, so the person no longer sees the request among their tasks. */
export function lostItsTodo({ tasks }: Pick<Services, 'tasks'>, { todoId }: SecurityRequest): boolean {
  if (!todoId) return false;
  const todo = tasks.repo.get(todoId);
  return !todo || isClosedStatus(todo.status);
}

/** The id of the security request behind a to-do; nothing for any other task. */
export function requestOfTodo(db: Database, taskId: string): string | undefined {
  const clientId = new TasksRepo(db).clientIdOf(taskId);
  return clientId?.startsWith(clientIdPrefix) ? clientId.slice(clientIdPrefix.length) : undefined;
}

/** For agents and scripts: whoever could reword or end this to-do could get anything allowed. */
export function checkNoRequestTodo(services: Pick<Services, 'db' | 'settings'>, taskId: string): void {
  if (requestOfTodo(services.db, taskId) === undefined) return;
  throw new OstrelError('forbidden', securityTodoRefusal(personName(services)));
}

export function choiceOfAnswer(answer: unknown, declined: boolean): RequestChoice | undefined {
  if (declined) return 'decline';
  const { choices, choice, value } = answerFields(answer);
  const word = trimmed((Array.isArray(choices) ? choices[0] : undefined) ?? choice ?? value).toLowerCase();
  return requestChoices.find((option) => option === word);
}

function notesOf(services: Pick<Services, 'pcs'>, request: SecurityRequest): string {
  return [...requestReach(request).map(plainSentence), whyAsked(services, request)].join(' ');
}

/** Folders and sites have the names that others gave them. */
function plainSentence(text: string): string {
  return escapeMarkdown(visibleLine(text, maxSentence));
}

/** The person's other PCs show the same words. */
function whyAsked(services: Pick<Services, 'pcs'>, request: SecurityRequest): string {
  const pc = pcName(services);
  const hasOthers = services.pcs.own().length > 0;
  const why = whyAnywhere(request);
  if (why) return hasOthers ? `${why} It would run on ${pc}.` : why;
  if (!request.bySecure) return `${requestLabel(request)} is closed on ${pc} until you answer.`;
  // On another PC, a link would lead to its own settings.
  const settings = hasOthers ? 'Settings › Security' : '[Settings › Security](#/settings/security)';
  return `Secure mode is on for ${pc}, so Tamsel asks you first. In Trust AI mode the team does this alone – change it there in ${settings}.`;
}

/** What no setting of this PC would change. */
function whyAnywhere({ step, place, unpaid, agentName, forPeople, bySecure }: SecurityRequest): string | undefined {
  if (step?.eachTime) return 'Tamsel asks you about this each time.';
  if (place?.kind === 'login') return 'It belongs to another site, so Tamsel asks you first, in every mode.';
  if (unpaid) return 'In Secure mode no agent spends money.';
  if (!forPeople || bySecure) return undefined;
  return `${agentName} works on what ${forPeople} said, so Tamsel asks you first, in every mode.`;
}

function todoClientId(requestId: string): string {
  return `${clientIdPrefix}${requestId}`;
}
