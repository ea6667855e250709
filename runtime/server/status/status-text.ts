import { cutText } from '../../../common/text/cut-text.ts';
import type { RecentWarning } from '../../../machine/log/recent-warnings.ts';
import type { StatusEntry } from '../../storage/status-entry.ts';

const legend =
  'Written by the app and kept current; an edit here is overwritten. Each line starts with: ok (runs), fallback (runs on a stand-in), waits (goes on by itself) or needs you (a person or an agent has to act). Diagnosis and repair: skill system-doctor.';

export function statusFileText(entries: StatusEntry[], problems: RecentWarning[]): string {
  const parts = entries.map(entryLine).join('\n') || 'No part could be read yet.';
  const order = problems.length > 0 ? ' (UTC, newest last; the whole log is logs/runtime.log)' : '';
  const recent = problems.map(problemLine).join('\n') || 'none since this start';
  return `# System status\n\n${legend}\n\n${parts}\n\n## Recent problems${order}\n\n${recent}\n`;
}

/** For every agent's prompt: the first thing that is wrong, and where the rest stands. */
export function statusSummary(entries: StatusEntry[], file: string): string {
  if (entries.length === 0) return '';
  // What goes on by itself comes and goes by the minute, and would stand before what somebody must do.
  const [first, ...others] = entries.filter(({ word }) => word !== 'ok' && word !== 'waits');
  if (!first) return `System: all parts ok (details: ${file})`;
  const more = others.length > 0 ? `+${others.length} more; ` : '';
  return `System: ${cutText(entryLine(first), 160)} (${more}details: ${file})`;
}

function entryLine({ word, part, reason }: StatusEntry): string {
  return `${word} – ${part}: ${reason}`;
}

function problemLine({ at, level, message, fields = {} }: RecentWarning): string {
  const time = new Date(at).toISOString().slice(0, 19).replace('T', ' ');
  const pairs = Object.entries(fields).map(([key, value]) => `${key}=${value}`);
  return `- ${time} ${level}: ${message}${pairs.length > 0 ? ` (${pairs.join(', ')})` : ''}`;
}
