import { modelKey } from './model-family.ts';

export type MemoryFit = 'good' | 'tight' | 'too-big';

export const fitTexts: Record<MemoryFit, string> = {
  good: 'fits well',
  tight: 'tight on this PC',
  'too-big': 'too big for this PC',
};

/** What stays free for everything else. */
const reservedMb = 4096;

export function ramFit(ramMb: number, totalRamMb: number): MemoryFit {
  const room = Math.max(0, totalRamMb - reservedMb);
  if (ramMb <= room / 2) return 'good';
  return ramMb <= room ? 'tight' : 'too-big';
}

/** The memory in MB that a local language model needs, guessed from the size in its name: "llama3.1:70b". */
export function ramForModelName(model: string): number | undefined {
  const billions = /(?:^|[^a-z0-9.])(\d{1,3}(?:\.\d)?)b(?![a-z])/.exec(modelKey(model))?.[1];
  return billions === undefined ? undefined : Math.round(Number(billions) * 600 + 500);
}
