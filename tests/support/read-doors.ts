/** Below each line of decisions stands what it is for. */
export function readDoors(table: string): Record<string, string> {
  let decisions = '';
  const entries: [string, string][] = [];
  for (const line of table.trim().split('\n')) {
    const words = line.trim().split(/ +/);
    if (line.startsWith('  ')) entries.push(...words.map((name): [string, string] => [name, decisions]));
    else decisions = words.join(' ');
  }
  return Object.fromEntries(entries);
}
