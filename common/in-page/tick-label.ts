/** The label that takes the clicks meant for a tick, and where: many sites hide the tick itself under or behind it. */
export function tickLabel(tick: Element | null): { label?: HTMLLabelElement; at?: { x: number; y: number } } {
  if (!(tick instanceof HTMLInputElement) || !tick.labels?.length) return {};
  tick.scrollIntoView({ block: 'nearest', behavior: 'instant' });
  const box = tick.getBoundingClientRect();
  const [x, y] = [box.left + box.width / 2, box.top + box.height / 2];
  const hit = (tick.getRootNode() as Document | ShadowRoot).elementFromPoint(x, y);
  if (hit === tick) return {};
  const over = [...tick.labels].find((label) => label.contains(hit));
  if (!over) return { label: tick.labels[0] };
  const { left, top } = over.getBoundingClientRect();
  return { label: over, at: { x: x - left, y: y - top } };
}
