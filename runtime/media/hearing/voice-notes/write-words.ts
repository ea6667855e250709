import { maxBodyLength } from '../../../../common/chats/line-limits.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { normalizeMarks } from '../../../../common/dictation/marks.ts';
import { errorText } from '../../../../common/errors.ts';
import { systemId } from '../../../../common/ids.ts';
import { textPortion } from '../../../../common/portion.ts';
import type { Hearing } from '../../../../common/records/hearing.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Task } from '../../../../common/records/task.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { publishMessage } from '../../../org/chats/lines/publish-line.ts';
import type { Services } from '../../../services.ts';

const maxNotesChars = 50_000;
const restNoteChars = 200;
const maxTitleChars = 120;

/** Fills a voice note's body, unless the person has typed one meanwhile. Says whether it did. */
export function writeBody(services: Services, messageId: string, fileId: string, { text, marks }: Hearing): boolean {
  const line = services.chats.messageStore.get(messageId);
  if (!line || line.body.trim()) return false;
  const body = spokenPortion(text, maxBodyLength);
  const meta = { ...line.meta, dictation: { fileId }, marks: normalizeMarks(body, { uncertain: marks }) };
  save(services, { ...line, body, meta: dropUndefined(meta) });
  return true;
}

/** `elsewhere`: who could hear it if the person lets it leave home. */
export function markUnheard(services: Services, messageId: string, fileId: string, elsewhere?: string): void {
  const line = services.chats.messageStore.get(messageId);
  if (!line || line.body.trim() || line.meta.dictation) return;
  save(services, {
    ...line,
    meta: { ...line.meta, dictation: dropUndefined({ fileId, failed: true as const, elsewhere }) },
  });
}

/** A quick task without text is named after its file. */
export function isNamedAfter({ title, notes }: Pick<Task, 'title' | 'notes'>, fileName: string): boolean {
  return !notes && title === firstChars(fileName, maxTitleChars);
}

export function writeTitle({ tasks, log }: Services, taskId: string, fileName: string, { text }: Hearing): boolean {
  const task = tasks.repo.get(taskId);
  if (!task || !isNamedAfter(task, fileName)) return false;
  const notes = spokenPortion(text.trim(), maxNotesChars);
  const [sentence = notes] = notes.split(/(?<=[.!?])\s|[\r\n]/, 1);
  try {
    tasks.update(taskId, { title: firstChars(sentence, maxTitleChars), notes }, systemId);
    return true;
  } catch (error) {
    log.debug('dictated task not renamed', { taskId, error: firstChars(errorText(error), 120) });
    return false;
  }
}

/** Two hours of talk are longer than a line may be. */
function spokenPortion(text: string, max: number): string {
  if (text.length <= max) return text;
  return textPortion(text, max - restNoteChars, (left) => `${left} more characters were said: the recording has them`);
}

function save(services: Services, line: Message): void {
  services.chats.messageStore.update(line);
  publishMessage(services, line, 'message.updated');
}
