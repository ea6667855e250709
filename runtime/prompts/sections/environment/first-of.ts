/** "a, b +3 more" */
export function firstOf(items: readonly string[], max: number): string {
  return items.slice(0, max).join(', ') + (items.length > max ? ` +${items.length - max} more` : '');
}
