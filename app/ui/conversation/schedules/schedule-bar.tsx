import { IconButton } from '../../controls/button.tsx';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { runTimeLabel } from '../../controls/time-texts.ts';
import type { Tone } from '../../controls/tone.ts';
import type { ScheduleFieldsProps } from './schedule-fields.tsx';
import { OnceFields, RepeatFields } from './schedule-fields.tsx';
import { scheduleFromForm } from './schedule-form.ts';
import { schedulePhrase } from './schedule-phrase.ts';
import type { SchedulePreview } from './use-schedule-preview.ts';
import './schedule-bar.css';

interface ScheduleBarProps extends ScheduleFieldsProps {
  preview: SchedulePreview;
  /** What else stands in the way of saving. */
  note?: string;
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

function statusOf({ form, preview, note, editing }: ScheduleBarProps): { text: string; tone?: Tone } {
  const result = scheduleFromForm(form, Date.now());
  if (note) return { text: note, tone: 'warn' };
  if (!result.spec) return { text: result.error, tone: result.soft ? undefined : 'error' };
  if (preview.error) return { text: preview.error, tone: 'error' };
  const next = preview.at === undefined ? '' : `, next: ${runTimeLabel(preview.at)}`;
  return { text: `${editing ? 'Editing · ' : ''}Sends ${schedulePhrase(result.spec)}${next}` };
}
