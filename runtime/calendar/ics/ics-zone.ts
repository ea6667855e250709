import { isValidZone } from '../../../common/time/zone.ts';
import { windowsZones } from './windows-zones.ts';

/** For names such as "(UTC+01:00) Amsterdam, Berlin, Bern"; the first match counts. */
const cities: [RegExp, string][] = [
  [/\b(berlin|vienna|wien|amsterdam|bern|rome?|stockholm)\b/i, 'Europe/Berlin'],
  [/\b(brussels|paris|madrid|copenhagen)\b/i, 'Europe/Paris'],
  [/\b(london|dublin|lisbon)\b/i, 'Europe/London'],
  [/\b(prague|budapest|belgrade)\b/i, 'Europe/Budapest'],
  [/\beastern time\b/i, 'America/New_York'],
  [/\bcentral time\b/i, 'America/Chicago'],
  [/\bmountain time\b/i, 'America/Denver'],
  [/\bpacific time\b/i, 'America/Los_Angeles'],
];

const tails = [/[A-Z][A-Za-z]+\/[\w+-]+$/, /[A-Z][A-Za-z]+\/[\w+-]+\/[\w+-]+$/];
const maxName = 200;

/** The time zone that a calendar text names. */
export function tzidZone(tzid: string | undefined, fallback: string): string {
  return namedZone(tzid) ?? fallback;
}

/** Nothing for a name that says nothing. Some programs put their own in front: "/vendor/2025/Europe/Berlin". */
export function namedZone(tzid = ''): string | undefined {
  const name = tzid.trim().replace(/^"|"$/g, '');
  if (!name || name.length > maxName) return undefined;
  const known = [name, ...tails.map((tail) => tail.exec(name)?.[0])].find(isValidZone);
  return known ?? windowsZones.get(name.toLowerCase()) ?? cities.find(([city]) => city.test(name))?.[1];
}
