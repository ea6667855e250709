import { setFields } from '../../../../common/columns.ts';
import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf, assigneeOf, assignerOf, isPaused, waitsOnMember } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { openQuestOf } from '../structure/quest-rules.ts';
import { openTodosOf } from '../structure/quest-todos.ts';
import { releasedBy } from '../structure/release-dependents.ts';
import { quotedTitle, titleAndId } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { restingNews } from './news-of-end.ts';
import { resultLines, verificationWords } from './result-lines.ts';

const maxListed = 6;

/** Tells the agent that owns a quest that one of its to-dos has ended. Gives that agent when it was told. */
export function tellQuestOwner(services: Services, todo: Task, by: string): string | undefined {
  const quest = openQuestOf(services, todo);
  const owner = quest && agentOwnerOf(quest);
  if (!quest || !owner || owner === by || isPaused(quest)) return undefined;
  const stillOpen = openTodosOf(services, quest);
  if (agentOwnerOf(todo) === owner && stillOpen.length > 0) return undefined;

  const ownerName = (task: Task) => memberDisplayName(services, assigneeOf(task));
  const how = todo.status === 'dropped' ? 'dropped' : `finished (${verificationWords(todo)})`;
  const lines = [
    `${ownerName(todo)} ${how} ${titleAndId(todo, 120)}, a to-do of my quest ${quotedTitle(quest, 120)}.`,
    ...resultLines(services, todo, assignerOf(todo) === owner),
  ];
  const listed = stillOpen.slice(0, maxListed).map((open) => `${quotedTitle(open, 60)} (${ownerName(open)})`);
  if (listed.length > 0) lines.push(`Still open: ${listed.join(', ')}.`);
  else lines.unshift(allDoneLine(quest));

  reopenWaitingQuest(services, todo, by);
  const about = { taskId: quest.id, wokenBy: wordsOfTasks(quest, todo), ...restingNews(services, todo) };
  wakeOrNotify(services, owner, { reason: 'child', ...about, note: lines.join('\n') });
  return owner;
}

/** A quest that waited on the owner of a finished to-do goes on, and waits again if that end is undone. */
export function reopenWaitingQuest(services: Services, todo: Task, by: string): void {
  const quest = openQuestOf(services, todo);
  if (!quest || !waitsOnMember(quest, assigneeOf(todo))) return;
  services.tasks.mutate(quest.id, ({ ledger }, now) =>
    setFields(ledger, { released: releasedBy(ledger, todo.id, now) }),
  );
  services.tasks.update(quest.id, { status: 'open' }, by);
}

function allDoneLine(quest: Task): string {
  const condition = quest.doneWhen ? ` – it is done when ${cutText(quest.doneWhen, 300).replace(/\.+$/, '')}` : '';
  return `Every to-do of ${quotedTitle(quest, 120)} is done${condition}.`;
}
