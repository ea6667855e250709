/** Lowest to highest. */
export const effortLevels = ['none', 'low', 'medium', 'high', 'xhigh', 'max'] as const;

export type Effort = (typeof effortLevels)[number];

const effortWords: Record<Effort, string[]> = {
  none: ['none', 'off', 'disabled'],
  low: ['minimal', 'min', 'low'],
  medium: ['medium', 'med', 'default', 'auto', 'normal'],
  high: ['high'],
  xhigh: ['xhigh', 'extra-high', 'extra_high', 'x-high', 'veryhigh'],
  max: ['max', 'maximum', 'ultra'],
};

/** The level that a person's or a provider's word means. */
export function normalizeEffort(value: unknown): Effort | undefined {
  if (typeof value !== 'string') return undefined;
  const word = value.toLowerCase().replace(/\s+/g, '');
  return effortLevels.find((level) => effortWords[level].includes(word));
}

/** The distinct levels of the readable words, lowest first. */
export function normalizeEfforts(values: unknown): Effort[] {
  const levels = Array.isArray(values) ? values.map(normalizeEffort) : [];
  return effortLevels.filter((level) => levels.includes(level));
}

/** A tie between a level below and one above goes to the one above. An empty list supports every level. */
export function closestEffort(wanted: Effort, supported: readonly Effort[]): Effort {
  const distance = (level: Effort) => {
    const steps = effortLevels.indexOf(level) - effortLevels.indexOf(wanted);
    return steps > 0 ? steps - 0.1 : -steps;
  };
  return supported.toSorted((a, b) => distance(a) - distance(b))[0] ?? wanted;
}

/** The next supported level above, or the same at the top. */
export function raiseEffort(effort: Effort, supported: readonly Effort[]): Effort {
  const above = effortLevels.slice(effortLevels.indexOf(effort) + 1);
  return above.find((level) => supported.length === 0 || supported.includes(level)) ?? effort;
}

/** A level as a coding agent lists it. Unlike with `normalizeEffort`, a word such as "auto" is no level. */
export function parseEffort(word: unknown): Effort | undefined {
  return word === 'minimal' ? 'low' : effortLevels.find((level) => level === word);
}
