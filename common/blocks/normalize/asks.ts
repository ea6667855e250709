import { eachField } from '../../columns.ts';
import { isGiven, isPlainObject, type JsonObject } from '../../json.ts';
import { meantWord } from '../../text/usual-words.ts';
import { type BlockWarning, type ChoiceOption, stepStatuses } from '../block.ts';
import { uiLimits } from '../limits.ts';
import { readAmount } from '../values/amounts.ts';
import { parseCues } from '../values/cues.ts';
import { parseDurationMs } from '../values/duration.ts';
import { cellText, firstText, looseBoolean, objectList, scalarText } from '../values/loose-values.ts';
import { timerTime } from '../values/timer-time.ts';
import { type Draft, type Normalized, shownOf } from './normalizer.ts';

const maxVerdicts = 4;

/** A bullet or "2.", then a box. What only looks like one stays: "-5 °C", "2.5 kg", "**Now**", "[x](link)". */
const listMarker = /^\s*(?:-(?!\d)|\*(?!\S)|\d+[.)](?!\d))?\s*(?:\[[ xX]?\](?!\())?/;

export function choice(block: Draft<'choice'>, source: JsonObject, warnings: BlockWarning[]): Normalized<'choice'> {
  const written = block.options ?? source.choices ?? source.buttons;
  const entries = typeof written === 'string' ? written.split(/[|,\n]/) : written;
  const read = Array.isArray(entries) ? entries.map(readOption) : [];
  const offered = { max: uiLimits.choiceOptions, what: 'options', others: 'a form with a select field takes them all' };
  const options = shownOf(
    read.filter(({ label }) => label),
    offered,
    warnings,
  );
  // The answer's line is found by the value: with two alike, a press on "No" could be reported as "Yes".
  const ambiguous = new Set(options.map(({ value }) => value)).size < options.length;
  return {
    ...block,
    multi: block.multi ?? looseBoolean(source.multiple ?? source.multiSelect),
    question: block.question ?? firstText(source, ['text', 'prompt', 'label', 'title']),
    options: ambiguous ? options.map((option) => ({ ...option, value: option.label })) : options,
  };
}

function readOption(written: unknown): ChoiceOption {
  const option = isPlainObject(written) ? written : { label: written };
  const label = firstText(option, ['label', 'text', 'title', 'name', 'value']) ?? '';
  const hint = firstText(option, ['hint', 'description']);
  return eachField({ label, value: scalarText(option.value) ?? label, hint });
}

export function approve(block: Draft<'approve'>, source: JsonObject): Normalized<'approve'> {
  return {
    ...block,
    action: block.action ?? firstText(source, ['text', 'question', 'summary', 'title']),
    amount: readAmount(block.amount ?? source.price ?? source.cost),
  };
}

export function checklist(block: Draft<'checklist'>, source: JsonObject): Normalized<'checklist'> {
  const written = block.items ?? source.checklist ?? source.tasks;
  const entries =
    typeof written === 'string' ? written.split(/[\r\n]+/).map((line) => line.replace(listMarker, '')) : written;
  const items = objectList(entries, 'text').map((entry) => ({
    text: firstText(entry, ['text', 'label', 'title']) ?? '',
    done:
      looseBoolean(entry.done ?? entry.checked) ?? meantWord(scalarText(entry.status) ?? '', stepStatuses) === 'done',
  }));
  return { title: firstText(source, ['title', 'question']), items: items.filter(({ text }) => text) };
}

export function timer(block: Draft<'timer'>, source: JsonObject): Normalized<'timer'> {
  const duration = block.duration ?? withUnit(source.minutes, 'm') ?? withUnit(source.seconds, 's');
  const at = block.at ?? firstText(source, ['time', 'when', 'datetime']);
  if (duration !== undefined && parseDurationMs(duration) === undefined) return '"duration" unreadable';
  if (at !== undefined && timerTime({ at }, anyDay, 'UTC') === undefined) return '"at" unreadable';
  return { ...block, label: block.label ?? firstText(source, ['text', 'title', 'message', 'question']), at, duration };
}

/** Whether a time can be read is the same on every day. */
const anyDay = Date.UTC(2028, 0, 1);

function withUnit(count: unknown, unit: string): string | undefined {
  return isGiven(count) ? cellText(count) + unit : undefined;
}

export function record(block: Draft<'record'>, source: JsonObject): Normalized<'record'> {
  const video = block.video ?? block.fileId ?? firstText(source, ['videoPath', 'video_path', 'videoFile']);
  const read = parseCues(block.cues ?? source.lines ?? source.subtitles ?? []);
  if ('problem' in read) return read.problem;
  const cues = read.cues.length > 0 ? read.cues : undefined;
  if (cues && !video) return '"video" missing for the "cues"';
  return {
    ...block,
    // With a video it is a voice-over: only the voice is recorded.
    mode: video ? 'audio' : block.mode,
    script: block.script ?? firstText(source, ['text', 'teleprompter']),
    instructions: block.instructions ?? firstText(source, ['question', 'label', 'title']),
    maxSeconds: block.maxSeconds !== undefined && block.maxSeconds > 0 ? block.maxSeconds : undefined,
    video,
    cues,
  };
}

export function upload(block: Draft<'upload'>, source: JsonObject): Normalized<'upload'> {
  return {
    ...block,
    label: block.label ?? firstText(source, ['text', 'title', 'question', 'instructions']) ?? 'Files',
  };
}

export function confirm(block: Draft<'confirm'>, source: JsonObject): Normalized<'confirm'> {
  return {
    ...block,
    instructions: block.instructions ?? firstText(source, ['text', 'label', 'title', 'message', 'question']),
  };
}

export function review(block: Draft<'review'>, source: JsonObject, warnings: BlockWarning[]): Normalized<'review'> {
  const options = block.options && shownOf(block.options, { max: maxVerdicts, what: 'options' }, warnings);
  return { ...block, options, src: block.src ?? firstText(source, ['url', 'path', 'file']) };
}
