import type { LiveActivity } from '../../../common/records/activity.ts';
import { toolAtWork } from '../runs/tool-step-phrase.ts';

const waitsText = 'Waits for your answer';

/** What a running turn does right now, in a few words. An engine may name only the tool. */
export function liveRunText({ note, waitsOn }: LiveActivity): string {
  if (waitsOn) return waitsText;
  if (!note) return 'Working…';
  return (!note.includes(' ') && toolAtWork(note)) || note;
}
