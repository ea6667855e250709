import { humanId } from '../../../common/ids.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import { authorName } from '../data/organisation.ts';
import { toolPhrases } from '../runs/tool-phrases.ts';

/** Whose answer a running turn waits for. */
export function awaitedName({ waitsOn, waitsFor = waitsOn && humanId }: LiveActivity): string | undefined {
  return waitsFor && (waitsFor === humanId ? 'you' : authorName(waitsFor));
}

/** What a running turn does right now, in a few words. An engine may name only the tool. */
export function liveRunText(run: LiveActivity): string {
  const [{ note }, awaited] = [run, awaitedName(run)];
  if (awaited) return `Waits for ${awaited}`;
  if (!note || note.includes(' ')) return note || 'Working…';
  const phrases = toolPhrases.get();
  return phrases ? (phrases.toolAtWork(note) ?? note) : 'Working…';
}
