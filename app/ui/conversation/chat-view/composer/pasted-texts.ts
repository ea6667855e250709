import type { MarkRange } from '../../../../../common/dictation/marks.ts';

/** By chat, what was pasted into its draft since the last line. */
const pasted = new Map<string, string[]>();

export function notePasted(chatId: string, text = ''): void {
  if (text.trim()) pasted.set(chatId, [...(pasted.get(chatId) ?? []), text]);
}

/** Where it stands in the line that is sent. Of what was changed since, from its first line that is left to its last one. */
export function takePasted(chatId: string, body: string): MarkRange[] {
  const texts = pasted.get(chatId) ?? [];
  pasted.delete(chatId);
  return texts.flatMap((text) => {
    const lines = text.split('\n').flatMap((line) => line.trim() || []);
    const found = lines.flatMap((line) => {
      const start = body.indexOf(line);
      return start < 0 ? [] : { start, end: start + line.length };
    });
    const [starts, ends] = [found.map(({ start }) => start), found.map(({ end }) => end)];
    return found.length > 0 ? { start: Math.min(...starts), end: Math.max(...ends) } : [];
  });
}
