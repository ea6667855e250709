import type { LiveActivity } from '../../../common/records/activity.ts';
import { awaitedName } from '../data/organisation.ts';
import { pcText } from '../foundation/pc-text.ts';
import { toolPhrases } from '../runs/tool-phrases.ts';

/** What a running turn does right now, in a few words. An engine may name only the tool. */
export function liveRunText(run: LiveActivity): string {
  const [{ note }, awaited] = [run, awaitedName(run)];
  if (awaited) return `Waits for ${awaited}`;
  if (!note) return 'Working…';
  // Of work on another PC, the view says where that is.
  if (note.includes(' ')) return run.deviceId ? note : pcText(note);
  const phrases = toolPhrases.get();
  return phrases ? (phrases.toolAtWork(note) ?? note) : 'Working…';
}
