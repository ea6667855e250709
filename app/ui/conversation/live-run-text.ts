import type { LiveActivity } from '../../../common/records/activity.ts';
import { toolAtWork } from '../runs/tool-step-phrase.ts';

/** What a running turn does right now, in a few words. An engine may name only the tool. */
export function liveRunText({ note, waitsOn }: LiveActivity): string {
  if (waitsOn) return 'Waits for you';
  if (!note) return 'Working…';
  return (!note.includes(' ') && toolAtWork(note)) || note;
}
