export const slotGap = 2;
const minSlot = 48;
const maxSlot = 200;

/** Slots share the room until they would be too narrow; then whole ones fill the view, and it scrolls. */
export function stripLayout(room: number, count: number): { slot: number; view: number } {
  const widthOf = (slots: number) => Math.floor((room - (slots - 1) * slotGap) / slots);
  const all = Math.max(1, count);
  const inView = widthOf(all) >= minSlot ? all : Math.max(1, Math.floor((room + slotGap) / (minSlot + slotGap)));
  const slot = Math.max(1, Math.min(maxSlot, widthOf(inView)));
  return { slot, view: inView * slot + (inView - 1) * slotGap };
}

/** Under a resting pointer nothing moves: a closed tab leaves its slot empty, and new ones come last. */
export function stripSlots(old: readonly string[], ids: readonly string[], resting: boolean): readonly string[] {
  return resting ? [...new Set([...old, ...ids])] : ids;
}

export function scrollToShow(scroll: number, view: number, left: number, width: number): number {
  if (left >= scroll - 0.5 && left + width <= scroll + view + 0.5) return scroll;
  return left > scroll && width <= view ? left + width - view : left;
}
