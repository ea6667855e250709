import { holdsOthersWords } from '../../../common/dictation/others-words.ts';
import { OstrelError } from '../../../common/errors.ts';
import { type Origin, origins } from '../../../common/origin.ts';
import type { Attachment, Message } from '../../../common/records/message.ts';
import type { TaskView } from '../../../common/records/task.ts';
import { maxQuickText } from '../../../common/tasks/steps.ts';
import { capitalized, cutText, firstChars } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { isAudioOrVideo } from '../../media/facts/file-types.ts';
import { firstTaskLine } from '../../org/task-rooms/first-task-line.ts';
import type { Services } from '../../services.ts';
import { settingsOf } from '../../sync/kinds/settings/settings-kind.ts';
import { isByOwner } from '../../turns/input/answered-line.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import type { NewTask } from '../work/changes/create-task.ts';
import { mayGive } from '../work/giving/give-rights.ts';

export const quickTaskPrefix = 'qt:';
/** The task's room has the line whole. */
const maxQuoted = 2000;

interface QuickInput extends Pick<NewTask, 'at' | 'minutes' | 'clientId'> {
  text: string;
  attachments?: Attachment[];
  /** The quest to put it in. */
  quest?: string;
  /** The person who does it, whether or not an agent could. */
  to?: string;
  origin?: Origin;
  /** The line it was made from. */
  quote?: Message;
  /** The line that its words answer. */
  about?: Message;
  /** Some of it was pasted. */
  pasted?: boolean;
}

/** A typed line of work: the to-do of whoever it is for, else placed on an agent where that is wanted and possible. */
export function quickTask(services: Services, input: QuickInput, callerId: string): { task: TaskView } {
  const { attachments = [] } = input;
  const text = input.text.trim();
  if (!text && attachments.length === 0) throw new OstrelError('bad_request', 'Type what should be done.');
  if (text.length > maxQuickText) throw new OstrelError('bad_request', 'That is too long for one task.');
  const clientId = input.clientId && `${quickTaskPrefix}${callerId}:${input.clientId}`;
  const stored = clientId ? services.tasks.repo.byClientId(clientId) : undefined;
  if (stored) return { task: services.tasks.requireView(stored.id) };

  const { quote, about } = input;
  const isQuote = quote?.body.trim() === text;
  const words = titleAndNotes(text, attachments);
  // Whoever gets the work reads its notes first, and "this" in its title may be that line.
  const quoted = about && { lineId: about.id, text: quotedNote(services, about) };
  const notes = presentTexts([words.notes, quoted?.text]).join('\n\n');
  const work = { ...words, notes, quoted, ...assigneeFields(services, input, words.title, callerId) };
  const isSpoken = !text && attachments.some(({ mime }) => isAudioOrVideo(mime));
  const hearing = isSpoken && work.assigneeKind === 'team' ? services.pcs.self()?.id : undefined;
  // Placing begins after the commit, so the room has its first line before anybody is handed the work.
  const { id } = services.db.tx(() => {
    const task = services.tasks.create(
      { ...work, createdBy: callerId, parentId: input.quest, files: attachments },
      { clientId, hearing, isQuote: input.pasted || (isQuote && isOthers(services, quote)) },
    );
    firstTaskLine(services, task.id, { ...input, text }, callerId);
    return task;
  });
  return { task: services.tasks.requireView(id) };
}

function isOthers(services: Services, line: Message): boolean {
  return !isByOwner(services, line) || holdsOthersWords(line.body, line.meta.pasted);
}

/** Each line is marked as quoted: what somebody else wrote is no order of the person's. */
function quotedNote(services: Services, { authorId, body, attachments }: Message): string {
  const text = body.trim() || attachments.map(({ name }) => name).join(', ');
  return `${capitalized(memberDisplayName(services, authorId))} wrote:\n${cutText(text, maxQuoted).replace(/^/gm, '> ')}`;
}

function titleAndNotes(text: string, attachments: Attachment[]): { title: string; notes: string } {
  const [first = '', ...rest] = text.split('\n');
  // A picture of the screen goes along with what was said.
  const spoken = attachments.find(({ mime }) => isAudioOrVideo(mime));
  const title = firstChars(first.trim() || (spoken ?? attachments[0])?.name || 'Files', 120);
  return { title, notes: first.trim() === title ? rest.join('\n').trim() : text };
}

/** Agents take what that person types, unless it is for somebody. */
export function hasHelp(services: Services, callerId: string): boolean {
  return (
    settingsOf(services, callerId).day.aiHelps &&
    services.agents.list().some(({ id }) => mayGive(services, callerId, { kind: 'agent', id }))
  );
}

function assigneeFields(services: Services, input: QuickInput, title: string, callerId: string): Partial<NewTask> {
  const { at, minutes, origin, to } = input;
  if (to === undefined && at === undefined && hasHelp(services, callerId))
    return { assigneeKind: 'team', origin: origin ?? origins.intake };
  return {
    assigneeKind: 'human',
    assigneeId: to ?? callerId,
    origin: origin ?? origins.todoList,
    widget: { type: 'confirm', instructions: title },
    at,
    minutes,
    private: !settingsOf(services, callerId).day.aiHelps && (to ?? callerId) === callerId,
  };
}
