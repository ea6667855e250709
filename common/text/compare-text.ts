/** By UTF-16 units: unlike `localeCompare`, the same order on every device. */
export function compareText(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
