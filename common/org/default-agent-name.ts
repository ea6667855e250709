const defaultAgentNames = `Mara Jonas Ella Felix Nora Leon Clara Paul Lina Theo Ida Noah Lea Elias Mila Finn Hanna Jan
  Emma Luca Sophie Ben Lotta Max Greta David Romy Tom Frida Samuel Nina Oskar Ronja Levi Alma Milan`.split(/\s+/);

/** The first free name from a place in the list that the seed decides; nothing when all are taken. */
export function defaultAgentName(seed: string, taken: (name: string) => boolean): string | undefined {
  let hash = 0;
  for (const character of seed) hash = (hash * 31 + (character.codePointAt(0) ?? 0)) >>> 0;
  const start = hash % defaultAgentNames.length;
  return [...defaultAgentNames.slice(start), ...defaultAgentNames.slice(0, start)].find((name) => !taken(name));
}
