const most = 16;
/** More than any script puts on one letter. */
const crowd = new RegExp(`(\\p{M}{${most}})\\p{M}+`, 'gu');

/**
 * Thousands of marks on one letter keep a browser busy for half a minute: in all texts of the value, the beginning stays
 * of each such run. Changes the value itself.
 */
export function shortMarks(value: unknown): unknown {
  if (typeof value === 'string') return value.length > most ? value.replace(crowd, '$1') : value;
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value;
  const fields = value as Record<string, unknown>;
  for (const [name, field] of Object.entries(fields)) {
    const short = shortMarks(field);
    if (short !== field) fields[name] = short;
  }
  return value;
}
