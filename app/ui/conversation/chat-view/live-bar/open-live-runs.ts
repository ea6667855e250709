import { signal } from '@preact/signals';

/** The runs whose steps show under their line in the live bar, and the chats whose crowd of turns shows one by one. */
const openLiveRuns = signal<ReadonlySet<string>>(new Set());

export function anyLiveRunOpen(runIds: readonly string[]): boolean {
  return runIds.some((id) => openLiveRuns.value.has(id));
}

/** When any is open all close, else all open. */
export function toggleLiveRuns(runIds: readonly string[]): void {
  const others = [...openLiveRuns.value].filter((id) => !runIds.includes(id));
  openLiveRuns.value = new Set(anyLiveRunOpen(runIds) ? others : [...others, ...runIds]);
}

/** More lines than these would push the messages away. */
const maxLines = 3;

export function isCrowd({ length }: readonly unknown[]): boolean {
  return length > maxLines;
}
