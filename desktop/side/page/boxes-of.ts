/** Left, top, right, bottom: several where a line ends within. Runs in the page. */
export function boxesOf(shown: Element | Range | null): number[][] {
  return [...(shown?.getClientRects() ?? [])].map(({ left, top, right, bottom }) => [left, top, right, bottom]);
}
