import { useId } from 'preact/hooks';
import { fullWeekdayNames, mondayFirstDays, monthDays } from '../../../../common/schedules/repeat-words.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import { Button } from '../../controls/button.tsx';
import { Chip } from '../../controls/chip.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { TimeInput } from '../../controls/fields/time-input.tsx';
import { Select } from '../../controls/select/select.tsx';
import type { ScheduleForm } from './schedule-form.ts';
import { schedulePresets } from './schedule-form.ts';
import { scheduleUnitNames } from './schedule-phrase.ts';

export interface ScheduleFieldsProps {
  form: ScheduleForm;
  onChange(patch: Partial<ScheduleForm>): void;
}

const units = scheduleUnitNames.map((unit) => ({ value: unit, label: unit }));
const daysOfMonth = monthDays.map(({ value, name }) => ({ value, label: name }));

export function OnceFields({ form, onChange }: ScheduleFieldsProps) {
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

export function RepeatFields({ form, onChange }: ScheduleFieldsProps) {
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
        {mondayFirstDays.map((day) => (
          <Chip
            key={day}
            aria-label={fullWeekdayNames[day]}
            title={fullWeekdayNames[day]}
            aria-pressed={days.includes(day)}
            onClick={() => toggle(day)}
          >
            {fullWeekdayNames[day]?.[0]}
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
