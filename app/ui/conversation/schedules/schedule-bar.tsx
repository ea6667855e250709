import { useId } from 'preact/hooks';
import { monthDays } from '../../../../common/schedules/repeat-words.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import { weekdayNames, weekdays } from '../../../../common/time/week.ts';
import { resolveZone } from '../../../../common/time/zone.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { Chip } from '../../controls/chip.tsx';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { TimeInput } from '../../controls/fields/time-input.tsx';
import { Select } from '../../controls/select/select.tsx';
import { runTimeLabel } from '../../controls/time-texts.ts';
import type { Tone } from '../../controls/tone.ts';
import { type ScheduleForm, scheduleFromForm, schedulePresets } from './schedule-form.ts';
import { schedulePhrase, scheduleUnitNames } from './schedule-phrase.ts';
import type { SchedulePreview } from './use-schedule-preview.ts';
import './schedule-bar.css';

const units = scheduleUnitNames.map((unit) => ({ value: unit, label: unit }));
const daysOfMonth = monthDays.map(({ value, name }) => ({ value, label: name }));

interface ScheduleBarProps extends ScheduleFieldsProps {
  preview: SchedulePreview;
  /** What else stands in the way of saving. */
  note?: string;
  /** Said behind when it sends. */
  hint?: string;
  editing?: boolean;
  onLeave?(): void;
}

const kinds = [
  { value: 'once', label: 'Once' },
  { value: 'repeat', label: 'Repeat' },
] as const;
const repeats = [
  { value: 'days', label: 'Days' },
  { value: 'month', label: 'Month' },
  { value: 'every', label: 'Interval' },
  { value: 'cron', label: 'Advanced' },
] as const;

export function ScheduleBar(props: ScheduleBarProps) {
  const { form, onChange, onLeave } = props;
  const { text, tone } = statusOf(props);
  const Fields = form.kind === 'once' ? OnceFields : RepeatFields;

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.defaultPrevented || !onLeave) return;
    event.preventDefault();
    onLeave();
  }

  return (
    <fieldset class="schedule-bar" aria-label="Schedule" onKeyDown={onKeyDown}>
      <div class="line wrap">
        <Segmented label="When" value={form.kind} options={kinds} onChange={(kind) => onChange({ kind })} />
        {form.kind === 'repeat' && (
          <Segmented label="Repeat" value={form.repeat} options={repeats} onChange={(repeat) => onChange({ repeat })} />
        )}
      </div>
      <Fields form={form} onChange={onChange} />
      <small role="status" class={tone && `toned tone-${tone}`}>
        {text}
      </small>
      {onLeave && (
        <IconButton
          icon="x"
          size="small"
          label="Leave schedule mode"
          title="Back to a normal message (Esc)"
          onClick={onLeave}
        />
      )}
    </fieldset>
  );
}

function statusOf({ form, preview, note, hint, editing }: ScheduleBarProps): { text: string; tone?: Tone } {
  const result = scheduleFromForm(form, Date.now());
  if (note) return { text: note, tone: 'warn' };
  if (!result.spec) return { text: result.error, tone: result.soft ? undefined : 'error' };
  if (preview.error) return { text: preview.error, tone: 'error' };
  const next = preview.at === undefined ? '' : `, next: ${runTimeLabel(preview.at)}`;
  const sends = `${editing ? 'Editing · ' : ''}Sends ${schedulePhrase(result.spec, resolveZone())}${next}`;
  return { text: hint ? `${sends}. ${hint}` : sends };
}

interface ScheduleFieldsProps {
  form: ScheduleForm;
  onChange(patch: Partial<ScheduleForm>): void;
}

function OnceFields({ form, onChange }: ScheduleFieldsProps) {
  const now = Date.now();
  return (
    <>
      <div class="line wrap">
        <TextInput
          type="date"
          aria-label="Date"
          min={localDate(now, form.tz)}
          value={form.date}
          onChange={(date) => onChange({ date })}
        />
        <TimeInput aria-label="Time" value={form.time} onChange={(time) => onChange({ time })} />
      </div>
      <div class="line wrap">
        {schedulePresets(now, form.tz).map(({ key, label, date, time, disabled }) => (
          <Chip
            key={key}
            disabled={disabled}
            aria-pressed={date === form.date && time === form.time}
            onClick={() => onChange({ date, time })}
          >
            {label}
          </Chip>
        ))}
      </div>
    </>
  );
}

function RepeatFields({ form, onChange }: ScheduleFieldsProps) {
  const Rule = { days: DaysFields, month: MonthFields, every: IntervalFields, cron: CronField }[form.repeat];
  const id = useId();
  return (
    <>
      <div class="line wrap">
        <Rule form={form} onChange={onChange} />
      </div>
      <div class="line wrap">
        <span class="line" title="Optional: the first run is not before this">
          <label for={`${id}-start`}>Starts</label>
          <TextInput
            id={`${id}-start`}
            type="datetime-local"
            value={form.start}
            onChange={(start) => onChange({ start })}
          />
        </span>
        <span class="line" title="Optional: the last day it runs">
          <label for={`${id}-end`}>Ends</label>
          <TextInput
            id={`${id}-end`}
            type="date"
            min={localDate(Date.now(), form.tz)}
            value={form.end}
            onChange={(end) => onChange({ end })}
          />
        </span>
        <Button variant="ghost" disabled={!form.start && !form.end} onClick={() => onChange({ start: '', end: '' })}>
          Clear
        </Button>
      </div>
    </>
  );
}

function DaysFields({ form: { days, clock }, onChange }: ScheduleFieldsProps) {
  const toggle = (day: number) =>
    onChange({ days: days.includes(day) ? days.filter((other) => other !== day) : [...days, day] });
  return (
    <>
      <span class="weekdays">
        {weekdays.map((day) => (
          <Chip
            key={day}
            aria-label={weekdayNames[day]}
            title={weekdayNames[day]}
            aria-pressed={days.includes(day)}
            onClick={() => toggle(day)}
          >
            {weekdayNames[day]?.[0]}
          </Chip>
        ))}
      </span>
      at
      <TimeInput aria-label="Time" value={clock} onChange={(clock) => onChange({ clock })} />
    </>
  );
}

function MonthFields({ form: { monthDay, clock }, onChange }: ScheduleFieldsProps) {
  return (
    <>
      On the
      <Select label="Day" value={monthDay} options={daysOfMonth} onChange={(monthDay) => onChange({ monthDay })} />
      at
      <TimeInput aria-label="Time" value={clock} onChange={(clock) => onChange({ clock })} />
    </>
  );
}

function IntervalFields({ form, onChange }: ScheduleFieldsProps) {
  return (
    <>
      Every
      <TextInput
        type="number"
        aria-label="Every"
        min={1}
        value={form.every}
        onChange={(every) => onChange({ every })}
      />
      <Select label="Unit" value={form.unit} options={units} onChange={(unit) => onChange({ unit })} />
    </>
  );
}

function CronField({ form, onChange }: ScheduleFieldsProps) {
  return (
    <>
      Cron
      <TextInput
        aria-label="Cron"
        placeholder="0 9 * * 1"
        spellcheck={false}
        value={form.cron}
        onChange={(cron) => onChange({ cron })}
      />
    </>
  );
}
