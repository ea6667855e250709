import { takeDraftBack } from '../../../../data/drafts/drafts.ts';
import { SignalMap } from '../../../../data/signal-map.ts';
import type { ScheduleForm } from '../../../schedules/schedule-form.ts';

export interface ScheduleMode {
  form: ScheduleForm;
  /** Of a schedule that is edited: the key of its form as it was opened. */
  edit?: { id: string; original: string };
}

/** By chat: the composers that schedule their line instead of sending it. */
export const scheduleModes = new SignalMap<ScheduleMode>();

export function scheduleModeOf(chatId: string): ScheduleMode | undefined {
  return scheduleModes.get(chatId);
}

export function leaveScheduleMode(chatId: string): void {
  takeDraftBack(chatId);
  scheduleModes.delete(chatId);
}
