import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { brief, firstChars, lastChars, oneLine } from '../../../../common/text/cut-text.ts';
import { inQuotes } from '../../../../common/text/in-quotes.ts';
import { asLines, joined, section } from '../../../../common/text/wording.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { lookUp } from '../../../org/agent-texts/look-up.ts';
import type { Services } from '../../../services.ts';
import { agentFiles, agentFolderPath } from '../../../storage/agent-folder.ts';
import { waitingTaskFor } from '../../../tasks/work/waiting-task.ts';
import { hasColleagues } from '../../../turns/answer/answer-rule.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { openTasks } from '../brief/agent-blocks.ts';
import { boundCall, staysNearby } from '../nearby-words.ts';
import { linesForVoice } from '../realtime-voice.ts';
import type { CallTeam } from './talker-prompt.ts';
import { workNowLine } from './work-now.ts';

const shownTasks = 12;
const titleChars = 160;
const shownLines = 16;
const lineChars = 600;
const lastRunChars = 2000;
const shownColleagues = 6;
const colleagueRunChars = 600;

/** What the voice can answer from without asking the agent. */
export function workKnowsSection(
  services: Services,
  agentId: string,
  chatId: string,
  team?: Pick<CallTeam, 'inCall' | 'listening'>,
): string {
  const present = [agentId, ...(team?.inCall ?? []).map(({ id }) => id)];
  const { nearby = false } = boundCall(services, chatId, present);
  const chat = section(
    'The last lines of this chat:',
    lookUp(services, () => lastChatLines(services, agentId, chatId, { hasTeam: team !== undefined, nearby })) ?? [],
  );
  // Colleagues hear the call, and not what the agents do for others.
  if (hasColleagues(services, chatId)) return chat;
  const waiting = lookUp(services, () => waitingTaskFor(services.tasks, chatId, agentId, services.pcs.person()));
  const lastRun = lookUp(services, () => lastRunExcerpt(services, agentId));
  return asLines([
    'What my work knows right now:',
    lookUp(services, () => workNowLine(services, agentId, chatId)),
    waiting && `My task ${inQuotes(waiting.title, titleChars)} waits on their answer.`,
    lookUp(services, () => openTasksLines(services, agentId)),
    lastRun && `My last run (last-run.md):\n${lastRun}`,
    team &&
      colleaguesKnow(
        services,
        [...team.inCall, ...team.listening].filter(
          ({ id }) => id !== agentId && (nearby || !staysNearby(services, id)),
        ),
      ),
    chat,
  ]);
}

/** Each of them may be asked. */
function colleaguesKnow(services: Services, colleagues: CallTeam['inCall']): string {
  const blocks = colleagues.slice(0, shownColleagues).map(({ id, name }) => {
    const lastRun = lookUp(services, () => lastRunExcerpt(services, id, colleagueRunChars));
    const tasks = lookUp(services, () => openTasks(services, id));
    return joined('\n', [`${name} – ${tasks ?? ''}`, lastRun && `${name}'s last run: ${oneLine(lastRun)}`]);
  });
  return section('What the work of the others knows:', blocks);
}

function openTasksLines(services: Services, agentId: string): string {
  const tasks = services.tasks.openFor(agentId).slice(0, shownTasks);
  return tasks.length === 0
    ? 'My open tasks: none.'
    : section(
        'My open tasks:',
        tasks.map((task) => openTaskLine(services, task)),
      );
}

function openTaskLine(services: Services, task: TaskView): string {
  const { title, running, status, waitingOn } = task;
  const wait = status === 'waiting' && waitingOn ? ` – waiting on ${waitText(services, waitingOn)}` : '';
  return `- ${brief(title, titleChars)} (${running ? 'I am working on it' : status}${wait})`;
}

function waitText(services: Services, { on, who, why }: NonNullable<Task['waitingOn']>): string {
  const reason = why ? `: ${brief(why, titleChars)}` : '';
  if (on === 'task') return `another task${reason}`;
  if (on === 'outside') return `something outside${reason}`;
  const name = !who || who === services.pcs.person() ? 'the person' : (knownMemberName(services, who) ?? 'someone');
  return name + reason;
}

function lastRunExcerpt({ paths, secrets }: Services, agentId: string, chars = lastRunChars): string | undefined {
  const read = () => readFileSync(join(agentFolderPath(paths.data, agentId), agentFiles.lastRun), 'utf8');
  const text = secrets.redact(attempt(read)?.trim() ?? '');
  if (text.length <= chars) return text;
  const half = chars / 2;
  return `${firstChars(text, half)}\n… (the middle of the file is left out)\n${lastChars(text, half)}`;
}

function lastChatLines(
  services: Services,
  agentId: string,
  chatId: string,
  { hasTeam, nearby }: { hasTeam: boolean; nearby: boolean },
): string[] {
  const person = knownMemberName(services, services.pcs.person()) ?? 'The person';
  return linesForVoice(services, chatId, shownLines, nearby).flatMap(({ authorId, authorKind, meta, body }) => {
    const text = brief(services.secrets.redact(body), lineChars);
    if (authorId === services.pcs.person()) return `${person}: ${text}`;
    if (authorKind !== 'agent') return [];
    const name = authorId === agentId && !hasTeam ? 'me' : (services.agents.get(authorId)?.name ?? 'Colleague');
    const isSpoken = meta.call?.voice !== undefined && (authorId === agentId || hasTeam);
    return `${name}${isSpoken ? ' (live voice)' : ''}: ${text}`;
  });
}
