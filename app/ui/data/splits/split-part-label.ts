import type { SplitPartView } from '../../../../common/records/split.ts';

export function splitPartLabel({ idx, title }: Pick<SplitPartView, 'idx' | 'title'>): string {
  return `#${idx} ${title}`;
}
