import { batch, type Signal, signal } from '@preact/signals';
import { newId } from '../../../../../common/ids.ts';
import { asText } from '../../../../../common/json.ts';
import type { Attachment } from '../../../../../common/records/message.ts';
import type { TimeChoice } from '../../../../../common/tasks/line-items.ts';
import { parseTimePhrases } from '../../../../../common/time/phrases/parse-time-phrases.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { pickFiles } from '../../../controls/pick-files.ts';
import { pageTimeZone } from '../../../data/calendar/calendar-window.ts';
import { joinDictation } from '../../../data/dictation/insert-dictation.ts';
import { pickOnPc, picksOnPc } from '../../../data/files/pick-on-pc.ts';
import { uploadAttachment } from '../../../data/files/upload-file.ts';
import { readWidgetDraft, writeWidgetDraft } from '../../../data/storage/widget-drafts.ts';
import { putTasks } from '../../../data/tasks/task-store.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { finishInField, type SpokenField } from '../../../voice/dictation/spoken-field.ts';
import { speechInto } from '../../../voice/voice-state.ts';
import type { Scope } from '../../calendar/date-state.ts';
import { isPersonTask, taskOwner } from '../../task-rules.ts';
import { taskWho } from '../../task-texts.ts';
import { standingChoice } from '../../time-choice.ts';

export interface TaskLine {
  text: Signal<string>;
  choice: Signal<TimeChoice>;
  files: Signal<Attachment[]>;
  uploads: Signal<number>;
  giving: Signal<boolean>;
  speech: SpokenField;
  field: { current: HTMLTextAreaElement | null };
}

function lineOf(scope: Scope): TaskLine {
  const key = `task.${scope}`;
  const text = signal(asText(readWidgetDraft(key)));
  text.subscribe((typed) => writeWidgetDraft(key, typed || undefined));
  return {
    text,
    choice: signal({}),
    files: signal([]),
    uploads: signal(0),
    giving: signal(false),
    speech: {
      key: `tasks:${scope}`,
      onWords: (words) => (text.value = joinDictation({ text: text.peek() }, undefined, { text: words }).text),
    },
    field: { current: null },
  };
}

/** What is typed outlives the view, and the text the page too. */
export const taskLines: Record<Scope, TaskLine> = { main: lineOf('main'), pane: lineOf('pane') };

export function clearLine({ text, choice, files }: TaskLine, rest = ''): void {
  batch(() => {
    text.value = rest;
    choice.value = {};
    files.value = [];
  });
}

export function mayGive({ text, files, uploads, giving, speech }: TaskLine): boolean {
  const hasContent = text.value.trim() !== '' || files.value.length > 0 || speechInto(speech.key) !== undefined;
  return !giving.value && uploads.value === 0 && hasContent;
}

/** The lines that did not become tasks stay in the field. */
export async function giveTasks(line: TaskLine, slotAt?: number): Promise<void> {
  if (!mayGive(line) || !(await finishInField(line.speech)) || !mayGive(line)) return;
  const text = line.text.value;
  const { picked, dropped } = standingChoice(line.choice.value, parseTimePhrases(text, Date.now(), pageTimeZone.value));
  const attachments =
    line.files.value.length > 0 ? line.files.value.map(({ fileId, name }) => ({ fileId, name })) : undefined;
  const params = { text, attachments, slotAt, picked, dropped: dropped?.slice(-20), clientId: newId('up') };
  line.giving.value = true;
  await runOrNotify(async () => {
    const { tasks, failed } = await rpc.call('tasks.addLine', params);
    putTasks(tasks);
    clearLine(line, failed.join('\n'));
    const given = tasks.find((task) => !isPersonTask(task));
    const what = tasks.length === 1 ? 'Task' : `${tasks.length} tasks`;
    if (given) showToast({ title: `${what} → ${taskWho(taskOwner(given))}` }, 3000);
    if (failed.length > 0) showToast({ title: 'Could not add it', body: failed.join(' · '), tone: 'error' });
  }, 'Could not add it');
  line.giving.value = false;
}

export async function uploadFiles({ files, uploads }: TaskLine, chosen: readonly File[]): Promise<void> {
  uploads.value++;
  for (const file of chosen) {
    const stored = await runOrNotify(() => uploadAttachment(file), 'Upload failed');
    if (stored) addFiles(files, [stored]);
  }
  uploads.value--;
}

export async function chooseFiles(line: TaskLine): Promise<void> {
  if (picksOnPc) addFiles(line.files, await pickOnPc('files'));
  else await uploadFiles(line, await pickFiles({ multiple: true }));
}

function addFiles(files: Signal<Attachment[]>, added: readonly Attachment[]): void {
  const others = files.value.filter((old) => !added.some(({ fileId }) => fileId === old.fileId));
  files.value = [...others, ...added];
}
