import { useLayoutEffect } from 'preact/hooks';
import { listText, presentTexts } from '../../../../../../common/text/present-texts.ts';
import { useNow } from '../../../../controls/use-now.ts';
import { draftOf } from '../../../../data/drafts/drafts.ts';
import { ScheduleBar } from '../../../schedules/schedule-bar.tsx';
import { scheduleFromForm } from '../../../schedules/schedule-form.ts';
import { useSchedulePreview } from '../../../schedules/use-schedule-preview.ts';
import type { ScheduleMode } from './schedule-mode.ts';
import { leaveScheduleMode, scheduleModes } from './schedule-mode.ts';

interface ComposerScheduleProps {
  chatId: string;
  mode: ScheduleMode;
  onSchedulable(schedulable: boolean): void;
  onLeft(): void;
}

const clockMs = 10_000;

export function ComposerSchedule({ chatId, mode, onSchedulable, onLeft }: ComposerScheduleProps) {
  const { spec } = scheduleFromForm(mode.form, useNow(clockMs));
  const preview = useSchedulePreview(spec);
  const { attachments, secrets, replyTo } = draftOf(chatId);
  const extras = listText(
    presentTexts([replyTo && 'quote', attachments.length > 0 && 'files', secrets.length > 0 && 'secrets']),
  );
  // Those of a message that was begun before an edit wait for it.
  const blocking = mode.edit ? '' : extras;
  const schedulable = spec !== undefined && !preview.error && !blocking;
  useLayoutEffect(() => onSchedulable(schedulable), [schedulable]);

  function leave(): void {
    leaveScheduleMode(chatId);
    onLeft();
  }

  return (
    <ScheduleBar
      form={mode.form}
      preview={preview}
      note={blocking && `A scheduled message is text only – remove the ${blocking} to schedule it.`}
      editing={mode.edit !== undefined}
      hint={extras && 'What is attached here goes with your next message.'}
      onChange={(patch) => scheduleModes.set(chatId, { ...mode, form: { ...mode.form, ...patch } })}
      onLeave={leave}
    />
  );
}
