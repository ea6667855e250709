import type { ComponentChildren } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { maxAttachments } from '../../../../../common/chats/line-limits.ts';
import { isOthersWords } from '../../../../../common/dictation/others-words.ts';
import { lineItems } from '../../../../../common/tasks/line-items.ts';
import { maxTaskLines } from '../../../../../common/tasks/steps.ts';
import { tooLongText, tooManyFiles } from '../../../../../common/text/too-long.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { findEarlyReminder } from '../../../../../common/time/phrases/early-reminder.ts';
import type { TimePhrase } from '../../../../../common/time/phrases/read-times.ts';
import { IconButton } from '../../../controls/button.tsx';
import { Chip, RemovableChip } from '../../../controls/chip.tsx';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { classes } from '../../../controls/classes.ts';
import { Surplus } from '../../../controls/fields/text-field.tsx';
import { pastedWords } from '../../../controls/hooks/pasted-words.ts';
import { useAutosize } from '../../../controls/hooks/use-autosize.ts';
import { waitingPresses } from '../../../conversation/outbox/stored-press.ts';
import { pageTimeZone } from '../../../data/calendar/calendar-window.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pageNow } from '../../../foundation/minute-clock.ts';
import { CancelSpeech, dictationCancelAction, FieldDictation } from '../../../voice/dictation/dictation-button.tsx';
import { finishInField } from '../../../voice/dictation/spoken-field.ts';
import { speechInto } from '../../../voice/voice-state.ts';
import type { Scope } from '../../calendar/chosen-date.ts';
import { phraseKey, phraseText, standingChoice, timesToChoose, withDropped } from '../../time-choice.ts';
import { addTypedTasks } from './add-typed-tasks.ts';
import {
  chooseFiles,
  clearLine,
  comesOnce,
  comesOnceText,
  hasHelp,
  keepsLine,
  mayGive,
  type TaskLine,
  taskLines,
} from './task-line.ts';
import './task-input.css';

export function TaskInput({ scope }: { scope: Scope }) {
  const line = taskLines[scope];
  const { text, choice, files, field, speech } = line;
  const spokenInto = speechInto(speech.key);
  const mirror = useRef<HTMLDivElement>(null);
  const tooLong = tooLongText(text.value, maxTaskLines);
  // Reading a text for times takes as long as it is.
  const { phrases, chosen } = timesToChoose(tooLong ? '' : text.value, {
    ...choice.value,
    to: keepsLine(line) ? 'me' : undefined,
  });
  const giving = line.giving.value;
  const uploading = line.uploads.list.value;
  useAutosize(field, [text.value], 160);
  // Nothing would show that the microphone still listens. What was said joins the text, which stays.
  useEffect(() => () => void finishInField(speech), [speech]);

  async function give(): Promise<void> {
    field.current?.focus();
    await addTypedTasks(line);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === 'Escape' && !giving) {
      const cancel = dictationCancelAction(speech.key);
      if (cancel) void cancel.run();
      else clearLine(line);
    }
    // What is typed while a line is given is the next one; its Enter only ends it.
    if (giving || compactLayout.value || event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    void give();
  }

  if (!canCall('tasks.addLine')) return null;
  return (
    <div class="task-input">
      <div class="box">
        {spokenInto ? (
          <CancelSpeech draftKey={speech.key} />
        ) : (
          canCall('files.upload') && (
            <IconButton icon="paperclip" label="Add files" busy={giving} onClick={() => chooseFiles(line)} />
          )
        )}
        <div class="words">
          <div class="mirror" ref={mirror} aria-hidden>
            {markPhrases(text.value, phrases, chosen)}
          </div>
          <textarea
            ref={field}
            rows={1}
            aria-label="New task"
            placeholder={spokenInto === 'speaking' ? 'Listening…' : 'What should be done?'}
            value={text.value}
            onInput={(event) => (text.value = event.currentTarget.value)}
            {...pastedWords((words) => (line.pasted.value ||= isOthersWords(words)))}
            onKeyDown={onKeyDown}
            onScroll={(event) => mirror.current?.scrollTo(0, event.currentTarget.scrollTop)}
          />
        </div>
        <FieldDictation field={speech} disabled={giving} />
        <IconButton class="give" icon="arrow-up" iconSize={16} label="Give" disabled={!mayGive(line)} onClick={give} />
      </div>
      <div class="line wrap">
        {!tooLong && <WhoGetsIt line={line} phrases={phrases} />}
        {files.value.map((file) => (
          <RemovableChip
            key={file.fileId + file.name}
            icon="paperclip"
            removeLabel={`Remove ${file.name || 'the file'}`}
            onRemove={() => (files.value = files.value.filter((other) => other !== file))}
          >
            {file.name || 'File'}
          </RemovableChip>
        ))}
        {uploading.map(({ name, stop = () => {} }, index) => (
          <RemovableChip key={index} icon="paperclip" removeLabel={`Stop uploading ${name}`} onRemove={stop}>
            {name}
          </RemovableChip>
        ))}
        {uploading.length > 0 && <small role="status">Uploading…</small>}
        {phrases.map((phrase) =>
          phrase === chosen ? (
            <RemovableChip
              key={phraseKey(phrase)}
              icon="bell"
              tone="info"
              removeLabel="Remove the time"
              onRemove={() => (choice.value = withDropped(choice.value, phrase))}
            >
              {phraseText(phrase)}
            </RemovableChip>
          ) : (
            <Chip
              key={phraseKey(phrase)}
              title="Use this time"
              onClick={() => (choice.value = { ...choice.value, picked: phraseKey(phrase) })}
            >
              {phraseText(phrase)}
            </Chip>
          ),
        )}
        <Surplus problem={tooLong || tooManyFiles('A task', files.value.length, maxAttachments)} />
        <small>{comesOnce(line) ? comesOnceText : taskInputHint(line, phrases, chosen)}</small>
      </div>
      <WaitingTasks />
    </div>
  );
}

/** What was given without a link, until it is a task. */
function WaitingTasks() {
  const titles = waitingPresses.list.value.flatMap(({ call, title }) => (call.method === 'tasks.addLine' ? title : []));
  return titles.length > 0 && <small role="status">Added once you are connected: {titles.join(' · ')}</small>;
}

/** What has a time is the person's own. The rest goes to the team, unless they say otherwise. */
function WhoGetsIt({ line, phrases }: { line: TaskLine; phrases: readonly TimePhrase[] }) {
  const { text, choice, mine, field } = line;
  if (!hasHelp()) return null;
  const items = lineItems(text.value, pageNow(), pageTimeZone.value, standingChoice(choice.value, phrases));
  const isTimed = items.length > 0 && items.every(({ at }) => at !== undefined);
  return (
    <Segmented
      label="Who gets it"
      value={isTimed || mine.value ? 'me' : 'team'}
      options={[
        { value: 'team', label: 'Team', disabled: isTimed },
        { value: 'me', label: 'Me' },
      ]}
      onChange={(who) => {
        mine.value = who === 'me';
        // Enter is to give it, as before. On a phone that would open the keyboard.
        if (!compactLayout.value) field.current?.focus();
      }}
    />
  );
}

/** The text again, behind the field, with a ground under its times. */
function markPhrases(text: string, phrases: readonly TimePhrase[], chosen?: TimePhrase): ComponentChildren {
  // An hour that may be before or after noon is two phrases at one place.
  const places = phrases
    .filter(({ start }, index) => start !== phrases[index - 1]?.start)
    .flatMap((phrase) => phrase.places.map((place) => ({ ...place, used: phrase.start === chosen?.start })));
  const marked = places.map(({ start, end, used }, index) => [
    text.slice(places[index - 1]?.end ?? 0, start),
    <mark key={start} class={classes(used && 'used')}>
      {text.slice(start, end)}
    </mark>,
  ]);
  return [...marked, `${text.slice(places.at(-1)?.end ?? 0)}\n`];
}

function taskInputHint(line: TaskLine, [first, second]: readonly TimePhrase[], chosen?: TimePhrase): string {
  const [text, mine] = [line.text.value, keepsLine(line)];
  const lines = text.split('\n').filter((line) => line.trim()).length;
  if (lines === 0) return 'A time in your words goes on the calendar · /15:00 works too';
  if (lines > 1) return `${lines} tasks – one per line${line.files.value.length > 0 ? ', files with the first' : ''}`;
  const minutesBefore = chosen && !chosen.allDay && findEarlyReminder(text)?.minutes;
  if (minutesBefore) {
    const reminder = { ...chosen, at: chosen.at - minutesBefore * minuteMs };
    return reminder.at > pageNow() ? `with a reminder ${phraseText(reminder)}` : 'too late for the reminder';
  }
  if (chosen) return 'or click a time in the calendar';
  if (!first) return 'No time · click a time in the calendar to place it';
  const orElse = mine ? '' : ' – or the assistant decides';
  if (second) return `Pick the time you mean${orElse}`;
  if (first.doubtful || (first.allDay && !mine)) return `Click the ${first.allDay ? 'day' : 'time'} to use it${orElse}`;
  return first.vagueReminder && !mine ? 'The assistant sets the time and the reminder' : 'No time';
}
