import { countOf } from '../../../../common/text/cut-text.ts';
import type { Finding } from '../../../storage/status-entry.ts';

export function retryFindings(wakes: number): Finding[] {
  return [wakes > 0 ? ['waits', `${countOf(wakes, 'wake')} – each runs again by itself`] : ['ok', 'none']];
}

export function checkInFindings({ open, stuck }: { open: string[]; stuck: string[] }): Finding[] {
  const counts: string[] = [];
  if (open.length > 0) counts.push(`${countOf(open.length, 'agent')} not finished`);
  if (stuck.length > 0) counts.push(`${stuck.length} stuck (${stuck.join(', ')})`);
  if (counts.length === 0) return [['ok', 'no agent stopped with work open']];
  return [['waits', `${counts.join(', ')} – shown on Team; a task standing still a day goes to its lead`]];
}
