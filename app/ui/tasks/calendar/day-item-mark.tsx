import { Icon } from '../../controls/icon.tsx';
import type { DayItem } from './day-items.ts';

const kindTitles = { event: 'Event', todo: 'To-do', done: 'Done', ai: 'Agent' };

export function DayItemMark({ kind, size = 15 }: { kind: DayItem['kind']; size?: number }) {
  const icons = { event: 'calendar-blank', todo: 'circle', done: 'check-circle', ai: 'sparkle' } as const;
  return <Icon name={icons[kind]} size={size} title={kindTitles[kind]} />;
}
