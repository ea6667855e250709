import type { LiveActivity } from '../../../common/records/activity.ts';
import { toolPhrases } from '../runs/tool-phrases.ts';

/** What a running turn does right now, in a few words. An engine may name only the tool. */
export function liveRunText({ note, waitsOn }: LiveActivity): string {
  if (waitsOn) return 'Waits for you';
  if (!note || note.includes(' ')) return note || 'Working…';
  const phrases = toolPhrases.get();
  return phrases ? (phrases.toolAtWork(note) ?? note) : 'Working…';
}
