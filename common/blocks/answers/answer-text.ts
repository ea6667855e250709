import { asObjects, isPlainObject, type JsonObject, ownValue, trimmed } from '../../json.ts';
import { countOf, cutText, oneLine } from '../../text/cut-text.ts';
import { isPlainYes } from '../../text/plain-yes.ts';
import { twoDigits } from '../../time/durations.ts';
import {
  answerFields,
  answerValueText,
  answerWords,
  type FileNameLookup,
  fileLabel,
  namesStoredFile,
} from './answer-values.ts';

const timerEvents = new Map([
  ['done', 'Done'],
  ['snoozed', 'Snoozed'],
  ['missed', 'Missed'],
]);

/** The person's whole answer to an ask as the line that stands in the chat. `widget` is the block or a to-do's widget. */
export function answerText(widget: JsonObject | undefined, answer: unknown, fileName?: FileNameLookup): string {
  const fields = answerFields(answer);
  const note = trimmed(fields.note);
  const withNote = (text: string) => lines([text, note === text ? '' : note]);
  switch (widget?.type) {
    case 'choice':
      return withNote(pickedLabels(widget, fields).join(', ') || 'Answered');
    case 'approve':
      return withNote(approvalText(fields)) || 'Answered';
    case 'confirm':
      return withNote(trimmed(fields.value) || trimmed(widget.confirmLabel) || 'Done');
    case 'review':
      return withNote(trimmed(fields.verdict) || trimmed(fields.value) || 'Looked at it');
    case 'timer':
      return withNote(timerEvents.get(trimmed(fields.event)) ?? (trimmed(fields.event) || 'Done'));
    case 'record':
      return withNote(recordText(fields.seconds));
    case 'upload':
      return withNote(uploadText(fields, fileName));
    case 'checklist':
      return withNote(checklistText(fields));
    case 'form':
      return lines([...formLines(widget, fields, fileName), note]) || 'Sent';
    case 'app':
      return fields.manual === true ? note || 'Marked done by hand' : appAnswerText(answer, fileName);
    default:
      return withNote(trimmed(fields.value) || 'Done');
  }
}

/** What a mini-app hands in by itself. Whatever it writes there, it never reads as the person's own words. */
export function appAnswerText(answer: unknown, fileName?: FileNameLookup): string {
  const fields = answerFields(answer);
  return lines(['Done in mini-app', appValues(fields, fileName), trimmed(fields.note)]);
}

/** An answer's text on one line, for the result of its to-do. */
export function summaryLine(text: string, max = 300): string {
  return cutText(text.split('\n').map(oneLine).filter(Boolean).join(' · '), max);
}

/** `other` is what the person typed in place of an option. */
function picks({ choices, choice, value, other }: JsonObject): string[] {
  const given = Array.isArray(choices) ? choices : [choice ?? value].flat();
  const picked = answerWords(given.map((pick) => (typeof pick === 'boolean' ? answerValueText(pick) : pick)));
  return [...picked, ...answerWords(other).filter((typed) => !picked.includes(typed))];
}

function pickedLabels(widget: JsonObject, answer: JsonObject): string[] {
  const options = asObjects(widget.options).filter(({ label }) => trimmed(label));
  const optionOf = (pick: string) => options.find(({ value, label }) => answerWords(value ?? label)[0] === pick);
  return picks(answer).map((pick) => trimmed(optionOf(pick)?.label) || pick);
}

/** Only a yes is read as one: the asker may pay for it. Other words stand as they are. */
function approvalText({ approved, ...fields }: JsonObject): string {
  if (typeof approved === 'boolean') return approved ? 'Yes' : 'No';
  const picked = picks(fields);
  if (picked.some((pick) => /^no$/i.test(pick))) return 'No';
  return picked.length > 0 && picked.every(isPlainYes) ? 'Yes' : picked.join(', ');
}

function recordText(length: unknown): string {
  const seconds = typeof length === 'number' && Number.isFinite(length) ? Math.round(length) : 0;
  return seconds > 0 ? `Recorded ${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}` : 'Recorded';
}

function uploadText(answer: JsonObject, fileName?: FileNameLookup): string {
  const files = Array.isArray(answer.files) ? answer.files.map(trimmed) : [];
  const givenNames = Array.isArray(answer.names) ? answer.names.map(trimmed) : [];
  const names = files.map((file, place) => {
    const label = fileLabel(file, fileName);
    return (label && namesStoredFile(file) && givenNames[place]) || label;
  });
  const listed = [...new Set(names)].filter(Boolean).join(', ');
  const count = files.filter(Boolean).length;
  return count > 0 ? `Uploaded ${listed || countOf(count, 'file')}` : 'Uploaded';
}

function checklistText(answer: JsonObject): string {
  const checked = answerWords(answer.checked).join(', ');
  const open = answerWords(answer.open).join(', ');
  return lines([checked ? `Checked: ${checked}` : 'Nothing checked', open && `Still open: ${open}`]);
}

function formLines(widget: JsonObject, answer: JsonObject, fileName?: FileNameLookup): string[] {
  const values = isPlainObject(answer.values) ? answer.values : {};
  const fields = asObjects(widget.fields).filter(({ name }) => trimmed(name));
  const named = fields.map(({ name, label, kind }) => {
    const text = answerValueText(ownValue(values, String(name)), fileName);
    const hidden = kind === 'secret' && text && !text.startsWith('secret://');
    return valueLine(trimmed(label) || trimmed(name), hidden ? 'saved' : text);
  });
  const others = Object.entries(values)
    .filter(([key]) => !fields.some(({ name }) => name === key))
    .map(([key, value]) => valueLine(key, answerValueText(value, fileName)));
  return [...named, ...others];
}

function appValues(answer: JsonObject, fileName?: FileNameLookup): string {
  const entries = Object.entries(answer)
    .filter(([key, value]) => key !== 'note' && !(key === 'done' && value === true))
    .map(([key, value]) => valueLine(key, answerValueText(value, fileName)));
  return lines(entries);
}

function valueLine(label: string, text: string): string {
  return text && `${label}${/[?:]$/.test(label) ? '' : ':'} ${text}`;
}

function lines(texts: string[]): string {
  return texts.filter(Boolean).join('\n');
}
