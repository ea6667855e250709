import { useState } from 'preact/hooks';
import type { Task } from '../../../../common/records/task.ts';
import type { TimeChoice } from '../../../../common/tasks/line-items.ts';
import { slotMinutes } from '../../../../common/tasks/line-items.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { isDayOnly } from '../../../../common/time/day-start.ts';
import type { TimePhrase } from '../../../../common/time/phrases/read-times.ts';
import { Button } from '../../controls/button.tsx';
import { Chip, RemovableChip } from '../../controls/chip.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Popover, returnFocus } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Tag } from '../../controls/tag.tsx';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { updateTask } from '../actions/change-task.ts';
import { mayChange } from '../actions/todo-rules.ts';
import { taskTimeText } from '../task-texts.ts';
import { phraseKey, phraseText, timesToChoose, withDropped } from '../time-choice.ts';
import { useFirstFocus } from '../use-first-focus.ts';

export function TimeChip({ task }: { task: Task }) {
  const { button, popover } = usePopover('dialog');
  const time = taskTimeText(task, pageNow(), pageTimeZone.value);
  const tone = time ? (time.late ? 'error' : 'info') : 'default';
  if (task.assigneeKind !== 'human' || !isOpenTask(task) || !mayChange(task))
    return time ? <Tag tone={tone}>{time.text}</Tag> : null;

  function close(): void {
    popover.onClose();
    returnFocus(popover);
  }

  return (
    <>
      <Chip icon="clock" tone={tone} title="Set the time" {...button}>
        {time?.text ?? 'no time'}
      </Chip>
      <Popover label="Time" width={300} {...popover}>
        <TimeField task={task} onDone={close} />
      </Popover>
    </>
  );
}

function TimeField({ task, onDone }: { task: Task; onDone(): void }) {
  const [text, setText] = useState('');
  const [choice, setChoice] = useState<TimeChoice>({});
  const [busy, run] = useBusyAction();
  const form = useFirstFocus<HTMLFormElement>();
  const { phrases, chosen } = timesToChoose(text, choice, true);

  async function set(phrase?: TimePhrase): Promise<void> {
    if (await run(() => updateTask(task, phraseToTime(task, phrase), 'Could not set the time', task.rev))) onDone();
  }

  function onSubmit(event: Event): void {
    event.preventDefault();
    if (chosen) void set(chosen);
  }

  return (
    <form class="stack" ref={form} onSubmit={onSubmit}>
      <TextInput
        aria-label="New time"
        placeholder="Tomorrow 15:00 · Fri · /9:30"
        disabled={busy}
        value={text}
        onChange={setText}
      />
      <div class="line wrap">
        {phrases.map((phrase) =>
          phrase === chosen ? (
            <RemovableChip
              key={phraseKey(phrase)}
              tone="info"
              removeLabel="Not this time"
              onRemove={() => setChoice(withDropped(choice, phrase))}
            >
              {phraseText(phrase)}
            </RemovableChip>
          ) : (
            <Chip key={phraseKey(phrase)} title="Set this time" onClick={() => set(phrase)}>
              {phraseText(phrase)}
            </Chip>
          ),
        )}
        <small>{timeFieldHint(text, phrases, chosen)}</small>
      </div>
      <div class="line">
        <Button type="submit" variant="primary" busy={busy} disabled={!chosen}>
          Set
        </Button>
        {task.at !== undefined && (
          <Button variant="ghost" disabled={busy} onClick={() => set()}>
            No time
          </Button>
        )}
      </div>
    </form>
  );
}

/** The task keeps its length, unless an end was said. Midnight needs one, or it would read as the whole day. */
function phraseToTime({ minutes }: Task, phrase?: TimePhrase): { at: number | null; minutes: number | null } {
  if (!phrase || phrase.allDay) return { at: phrase?.at ?? null, minutes: null };
  const isMidnight = isDayOnly({ at: phrase.at }, pageTimeZone.peek());
  return { at: phrase.at, minutes: phrase.minutes ?? minutes ?? (isMidnight ? slotMinutes : null) };
}

function timeFieldHint(text: string, [first, second]: readonly TimePhrase[], chosen?: TimePhrase): string {
  if (!text.trim()) return 'Type a day or a time';
  if (chosen) return 'Enter sets it';
  if (!first) return 'No time found in it';
  return second ? 'Pick the time you mean' : `Click the ${first.allDay ? 'day' : 'time'} to use it`;
}
