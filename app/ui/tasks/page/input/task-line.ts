import { batch, type Signal, signal } from '@preact/signals';
import { maxAttachments } from '../../../../../common/chats/line-limits.ts';
import { eachField } from '../../../../../common/columns.ts';
import { asNumber, asObject, asObjects, asText } from '../../../../../common/json.ts';
import { type Attachment, withFiles } from '../../../../../common/records/message.ts';
import type { TimeChoice } from '../../../../../common/tasks/line-items.ts';
import { maxTaskLines } from '../../../../../common/tasks/steps.ts';
import { anyRepeat, todoRepeats } from '../../../../../common/tasks/todo-repeat.ts';
import { asksForRepeat } from '../../../../../common/time/phrases/is-repeated.ts';
import { pickFiles } from '../../../controls/pick-files.ts';
import { ownAgentList } from '../../../data/company-pcs.ts';
import { joinDictation } from '../../../data/dictation/insert-dictation.ts';
import { pickOnPc, picksOnPc } from '../../../data/files/pick-on-pc.ts';
import { RunningUploads } from '../../../data/files/running-uploads.ts';
import { givesToAgents } from '../../../data/owned.ts';
import { settingsValue } from '../../../data/settings.ts';
import { readWidgetDraft, writeWidgetDraft } from '../../../data/storage/widget-drafts.ts';
import { readLocal, writeLocal } from '../../../foundation/storage/local-store.ts';
import type { SpokenField } from '../../../voice/dictation/spoken-field.ts';
import { speechInto } from '../../../voice/voice-state.ts';
import type { Scope } from '../../calendar/chosen-date.ts';

export interface TaskLine {
  text: Signal<string>;
  choice: Signal<TimeChoice>;
  /** The person keeps what would go to the team, until they choose otherwise. */
  mine: Signal<boolean>;
  files: Signal<Attachment[]>;
  /** Words were pasted into it that may be somebody else's. */
  pasted: Signal<boolean>;
  uploads: RunningUploads;
  giving: Signal<boolean>;
  speech: SpokenField;
  field: { current: HTMLTextAreaElement | null };
}

const choiceKey = 'ot.taskFor';
const keepsTasks = signal(readLocal(choiceKey) === 'me');
keepsTasks.subscribe((mine) => writeLocal(choiceKey, mine ? 'me' : undefined));

function lineOf(scope: Scope): TaskLine {
  const key = `task.${scope}`;
  const text = kept(key, asText);
  const files = kept(`${key}.files`, readFiles);
  const choice = kept(`${key}.choice`, readChoice);
  // What was said about the times of one text says nothing about the next.
  text.subscribe((typed) => typed.trim() || (choice.value = {}));
  return {
    text,
    choice,
    mine: keepsTasks,
    files,
    pasted: kept(`${key}.pasted`, (draft) => draft === true),
    uploads: new RunningUploads((file) => addFiles(files, [file])),
    giving: signal(false),
    speech: {
      key: `tasks:${scope}`,
      onWords: (words) => (text.value = joinDictation({ text: text.peek() }, undefined, { text: words }).text),
    },
    field: { current: null },
  };
}

/** It outlives the page. Without a draft, `read` gives the empty one. */
function kept<Value>(key: string, read: (draft: unknown) => Value): Signal<Value> {
  const value = signal(read(readWidgetDraft(key)));
  const empty = JSON.stringify(read(undefined));
  value.subscribe((now) => writeWidgetDraft(key, JSON.stringify(now) === empty ? undefined : now));
  return value;
}

function readChoice(draft: unknown): TimeChoice {
  const { picked, dropped } = asObject(draft);
  return { picked: asText(picked) || undefined, dropped: Array.isArray(dropped) ? dropped.map(asText) : undefined };
}

function readFiles(draft: unknown): Attachment[] {
  return asObjects(draft).flatMap(({ fileId, name, mime, size, width, height, durationMs }) =>
    typeof fileId === 'string'
      ? eachField<Attachment>({
          fileId,
          name: asText(name),
          mime: asText(mime),
          size: asNumber(size) ?? 0,
          width: asNumber(width),
          height: asNumber(height),
          durationMs: asNumber(durationMs),
          original: undefined,
        })
      : [],
  );
}

/** What is typed and picked outlives the view and the page. */
export const taskLines: Record<Scope, TaskLine> = { main: lineOf('main'), pane: lineOf('pane') };

export function clearLine({ text, choice, files, pasted }: TaskLine, rest = '', left: Attachment[] = []): void {
  batch(() => {
    text.value = rest;
    choice.value = {};
    files.value = left;
    if (!rest) pasted.value = false;
  });
}

export function mayGive({ text, files, uploads, giving, speech }: TaskLine): boolean {
  if (text.value.length > maxTaskLines || files.value.length > maxAttachments) return false;
  const hasContent = text.value.trim() !== '' || files.value.length > 0 || speechInto(speech.key) !== undefined;
  return !giving.value && uploads.list.value.length === 0 && hasContent;
}

/** There is a team to give work to. */
export function hasHelp(): boolean {
  return settingsValue.value?.day.aiHelps !== false && givesToAgents() && ownAgentList.value.length > 0;
}

/** They chose to, or nobody else would take it. */
export function keepsLine({ mine }: TaskLine): boolean {
  return mine.value || !hasHelp();
}

export const comesOnceText = `This to-do comes once. Its menu can repeat it ${anyRepeat((preset) => todoRepeats[preset].how)}.`;

/** The line asks for something that comes again, and is kept by somebody whose to-dos come once. */
export function comesOnce(line: TaskLine): boolean {
  return (keepsLine(line) || line.choice.value.picked !== undefined) && asksForRepeat(line.text.value);
}

export async function chooseFiles(line: TaskLine): Promise<void> {
  if (picksOnPc) addFiles(line.files, await pickOnPc('files'));
  else await line.uploads.add(await pickFiles({ multiple: true }));
}

function addFiles(files: Signal<Attachment[]>, added: readonly Attachment[]): void {
  files.value = withFiles(files.value, added);
}
