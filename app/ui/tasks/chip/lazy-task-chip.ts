import { lazyView } from '../../controls/lazy.tsx';

export const LazyTaskChip = lazyView(
  async () => (await import('./task-chip.tsx')).TaskChip,
  ({ text }) => text,
);
