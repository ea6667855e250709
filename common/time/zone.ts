const maxCachedZones = 64;
/** Null stands for a name that is no time zone. */
const formatters = new Map<string, Intl.DateTimeFormat | null>();

export function isValidZone(zone: string | undefined): zone is string {
  return Boolean(zone && cachedFormatter(zone));
}

/** The name when it is a time zone, else the system's zone. */
export function resolveZone(zone?: string): string {
  if (isValidZone(zone)) return zone;
  const system = zoneFormatter().resolvedOptions().timeZone;
  return isValidZone(system) ? system : 'UTC';
}

/** Gives the numeric date and 24-hour time in the zone; an unknown zone reads as the system's. */
export function zoneFormatter(zone = ''): Intl.DateTimeFormat {
  return cachedFormatter(zone) ?? cachedFormatter('') ?? newFormatter('UTC');
}

function cachedFormatter(zone: string): Intl.DateTimeFormat | null {
  let formatter = formatters.get(zone);
  if (formatter !== undefined) return formatter;
  try {
    formatter = newFormatter(zone || undefined);
  } catch {
    formatter = null;
  }
  if (formatters.size > maxCachedZones) formatters.clear();
  formatters.set(zone, formatter);
  return formatter;
}

function newFormatter(timeZone: string | undefined): Intl.DateTimeFormat {
  return new Intl.DateTimeFormat('en-GB', {
    timeZone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
}
