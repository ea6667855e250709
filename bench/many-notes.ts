import { join } from 'node:path';
import { writeFiles } from '../tests/support/folder-files.ts';

const common = 'invoice customer overdue delivery ticket termin steuer beratung price offer meeting partner'.split(' ');

export function noteBody(n: number): string {
  const words = Array.from({ length: 60 }, (_, at) => `word${(n * 31 + at * at * 17) % 4000}`);
  return `${common[n % 12]} ${words.join(' ')} ${common[(n * 7) % 11]} INV-2024-${n}`;
}

export function writeNotes(data: string, count: number): void {
  const notes = Array.from({ length: count }, (_, n) => [
    `company/topic-${n % 50}/note-${n}.md`,
    `---\ntitle: Note ${n}\n---\n\n${noteBody(n)}\n`,
  ]);
  writeFiles(join(data, 'memory'), Object.fromEntries(notes));
}
